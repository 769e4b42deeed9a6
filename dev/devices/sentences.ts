/** Every sentence that somebody writes has a name of its own, "s12", and is looked for by it. */
export const sentencesIn = (text: unknown): string[] => JSON.stringify(text)?.match(/\bs\d+\b/g) ?? []
