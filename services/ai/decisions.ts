import type { AccessToken } from './chat-types.ts'

export const MAX_DECISION_QUESTIONS = 64

export type DecisionModel = 'decision-small' | 'decision-medium' | 'decision-large'

export type DecisionQuestion =
  | { name: string; type: 'predicate'; instructions: string }
  | {
      name: string
      type: 'choice'
      instructions: string
      choices: { value: string; label: string; description: string }[]
    }
  /** `levels` go from the lowest to the highest. */
  | { name: string; type: 'score'; instructions: string; levels: { label: string; description: string }[] }

export type DecisionAnswer =
  | { name: string; type: 'predicate'; probability: number }
  | { name: string; type: 'choice'; choice: string; confidence: number }
  /** `score` runs from 0 to the last level, and may fall between two. */
  | { name: string; type: 'score'; score: number; confidence: number }

/** The answers to these questions, each of its question's type. */
export type DecisionAnswers<Questions extends readonly DecisionQuestion[]> = {
  [Index in keyof Questions]: Extract<DecisionAnswer, { type: Questions[Index]['type'] }>
}

export interface DecisionOptions {
  model: DecisionModel
  accessToken: AccessToken
  proxyUrl: string
  timeout?: number
  signal?: AbortSignal
}

/** One answer a question, in the order of the questions. */
export async function evaluateDecisions<const Questions extends readonly DecisionQuestion[]>(
  _input: string,
  _questions: Questions,
  _options: DecisionOptions,
): Promise<DecisionAnswers<Questions>> {
  throw new Error('The AI client is not connected yet')
}

/** How likely the answer is yes, from 0 to 1. */
export async function decidePredicate(
  _input: string,
  _instructions: string,
  _options: DecisionOptions,
): Promise<number> {
  throw new Error('The AI client is not connected yet')
}
