/** Returns the names of all sentences in a text. Each sentence that is written has a unique name, such as "s12". */
export const findSentenceIds = (text: unknown): string[] => JSON.stringify(text)?.match(/\bs\d+\b/g) ?? []
