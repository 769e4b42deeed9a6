/** Returns the ids of all sentences in a text. In the simulation, a sentence is only a unique id, such as "s12". */
export const findSentenceIds = (text: unknown): string[] => JSON.stringify(text)?.match(/\bs\d+\b/g) ?? []
