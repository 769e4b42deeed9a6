/** The answer of a request that reports its failure as a text for the user instead of rejecting. */
export type Outcome<Result extends object = object> = ({ success: true; error?: undefined } & Result) | Failure

export interface Failure {
  success: false
  error: string
}
