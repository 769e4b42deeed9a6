/**
 * Asks small models to judge a text. A question can be answered with yes or no, with one of several choices, or with a
 * score. One request can ask up to 64 questions about the same text.
 */

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { retryAnalysisRequest } from './analysis-policy.ts'
import type { AccessToken } from './chat-types.ts'
import { attachAiRequestDiagnostics, ensureAiProviderResponseOk, getAiResponseDiagnostics } from './diagnostics.ts'
import { markRefusalAsCausedByText } from './errors.ts'
import { markErrorsAsCausedByText, parseResponseJson } from './response-parsing.ts'
import { postToTinfoilProxy, TINFOIL_PROXY_PATHS } from './transport.ts'

export const MAX_DECISION_QUESTIONS = 64
const MAX_CHOICES = 26

export type DecisionModel = 'decision-small' | 'decision-medium' | 'decision-large'

export type DecisionQuestion =
  | { name: string; type: 'predicate'; instructions: string }
  | {
      name: string
      type: 'choice'
      instructions: string
      choices: { value: string; label: string; description: string }[]
    }
  /** `levels` are ordered from the lowest to the highest. */
  | { name: string; type: 'score'; instructions: string; levels: { label: string; description: string }[] }

const fraction = z.number().min(0).max(1)
const DecisionAnswerSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('predicate'), name: z.string(), probability: fraction }),
  z.object({ type: z.literal('choice'), name: z.string(), choice: z.string(), confidence: fraction }),
  z.object({ type: z.literal('score'), name: z.string(), score: z.number().min(0), confidence: fraction }),
])
const DecisionResponseSchema = z.object({ answers: z.array(DecisionAnswerSchema) })

/** A `score` is a position in the question's `levels`: 0 is the first level, 1.5 is between the second and third. */
export type DecisionAnswer = z.infer<typeof DecisionAnswerSchema>

/** The answers to a list of questions. Each answer has the same type as its question. */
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

/** Returns one answer for each question, in the order of the questions. */
export async function evaluateDecisions<const Questions extends readonly DecisionQuestion[]>(
  input: string,
  questions: Questions,
  options: DecisionOptions,
): Promise<DecisionAnswers<Questions>> {
  assertValidQuestions(questions)
  const request = () => requestDecisions(input, questions, options)
  const answers = questions.length === 0 ? [] : await retryAnalysisRequest(request, options.signal)
  return answers as DecisionAnswers<Questions>
}

/** Asks a yes-or-no question about the input. Returns the probability of "yes", from 0 to 1. */
export async function decidePredicate(input: string, instructions: string, options: DecisionOptions): Promise<number> {
  const [answer] = await evaluateDecisions(input, [{ name: 'eligible', type: 'predicate', instructions }], options)
  return answer.probability
}

async function requestDecisions(
  input: string,
  questions: readonly DecisionQuestion[],
  options: DecisionOptions,
): Promise<DecisionAnswer[]> {
  const { model } = options
  const requestId = randomUUID()
  try {
    const response = await postToTinfoilProxy({
      ...options,
      path: TINFOIL_PROXY_PATHS.DECISIONS,
      body: JSON.stringify({ model, input, questions }),
      requestId,
    })
    await ensureAiProviderResponseOk({ provider: 'tinfoil', response, requestId })
    const body = await response.text()
    const answers = markErrorsAsCausedByText(() =>
      matchAnswersToQuestions(questions, DecisionResponseSchema.parse(parseResponseJson(body)).answers),
    )
    attachAiRequestDiagnostics(answers, { ...getAiResponseDiagnostics(response), requestId, model })
    return answers
  } catch (error) {
    throw markRefusalAsCausedByText(error)
  }
}

function assertValidQuestions(questions: readonly DecisionQuestion[]): void {
  if (questions.length > MAX_DECISION_QUESTIONS) throw new Error('Too many decision questions')
  const names = new Set(questions.map(({ name }) => name))
  if (names.size < questions.length) throw new Error('Duplicate decision question names')
  for (const question of questions) {
    if (question.type === 'choice') {
      const { length } = question.choices
      if (length < 2 || length > MAX_CHOICES) throw new Error('Invalid decision choices')
    }
    if (question.type === 'score' && question.levels.length < 2) throw new Error('Invalid decision score levels')
  }
}

function matchAnswersToQuestions(questions: readonly DecisionQuestion[], answers: DecisionAnswer[]): DecisionAnswer[] {
  if (answers.length !== questions.length) throw new Error('Incomplete decision response')
  const answersByName = new Map(answers.map((answer) => [answer.name, answer]))
  if (answersByName.size < answers.length) throw new Error('Duplicate decision answer')
  return questions.map((question) => {
    const answer = answersByName.get(question.name)
    if (answer?.type !== question.type) throw new Error('Unknown or mistyped decision answer')
    assertAnswerIsPossible(question, answer)
    return answer
  })
}

function assertAnswerIsPossible(question: DecisionQuestion, answer: DecisionAnswer): void {
  if (question.type === 'choice' && answer.type === 'choice') {
    const isOffered = question.choices.some(({ value }) => value === answer.choice)
    if (!isOffered) throw new Error('Unknown decision choice')
  }
  if (question.type === 'score' && answer.type === 'score') {
    const highestScore = question.levels.length - 1
    if (answer.score > highestScore) throw new Error('Out-of-range decision score')
  }
}
