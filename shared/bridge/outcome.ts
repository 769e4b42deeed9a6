/** The result of a request that doesn't reject when it fails, but returns an error text for the user. */
export type Outcome<Result extends object = object> = ({ success: true; error?: undefined } & Result) | Failure

export interface Failure {
  success: false
  error: string
}
