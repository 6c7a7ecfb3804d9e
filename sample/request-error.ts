/** Thrown when the server rejects a request. The device receives the code and the message. */
export class RequestError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}
