type UpdateErrorCode =
  | 'not-configured' | 'insecure-url' | 'network' | 'invalid-manifest' | 'bad-signature' | 'invalid-version'
  | 'bad-download' | 'disk-full' | 'cancelled';

/** The code chooses what the user reads; the message is for the log. */
export class UpdateError extends Error {
  override name = 'UpdateError';
  readonly code: UpdateErrorCode;
  /** The HTTP status with which a server has refused. */
  readonly status: number | undefined;

  constructor(code: UpdateErrorCode, message: string = code, status?: number) {
    super(message);
    this.code = code;
    this.status = status;
  }
}
