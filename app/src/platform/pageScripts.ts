import type { DevtoolsSession } from './devtools.ts';
import { LONGEST_PAGE_ERROR, ScriptError } from './errors.ts';

interface RemoteValue {
  type: string;
  className?: string;
  value?: unknown;
  unserializableValue?: string;
  description?: string;
}

interface Preview {
  preview?: { properties: { name: string; value?: string }[] };
}

/** Runs one expression in the page, waits for its promise and copies the value out. */
export async function runScript<T>(page: DevtoolsSession, expression: string, userGesture: boolean): Promise<T> {
  const { result, exceptionDetails } = await page.send(
    'Runtime.evaluate',
    { expression, userGesture, awaitPromise: true, returnByValue: true },
    0,
  );
  if (exceptionDetails) throw toScriptError(exceptionDetails.exception, exceptionDetails.text);
  return readValue(result) as T;
}

/** Hands the page a file as if the user had chosen it, and resolves with its address in the page. */
export async function lendFile(page: DevtoolsSession, path: string): Promise<string> {
  const expression = 'Object.assign(document.createElement("input"), { type: "file" })';
  const { result: { objectId } } = await page.send('Runtime.evaluate', { expression });
  await page.send('DOM.setFileInputFiles', { files: [path], objectId });
  const functionDeclaration = 'function () { return URL.createObjectURL(this.files[0]); }';
  const { result } = await page.send('Runtime.callFunctionOn', { functionDeclaration, objectId, returnByValue: true });
  return result.value;
}

function readValue({ type, value, unserializableValue }: RemoteValue): unknown {
  if (unserializableValue === undefined) return value;
  return type === 'bigint' ? BigInt(unserializableValue.slice(0, -1)) : Number(unserializableValue);
}

/** The browser describes an error by its stack text, which starts with name and message. */
function toScriptError(thrown: (RemoteValue & Preview) | undefined, text: string): ScriptError {
  const stack = cut(thrown?.description ?? String(thrown?.value ?? text), LONGEST_PAGE_ERROR.stack);
  const headline = stack.split(/\n\s+at /, 1)[0]!;
  const [, name, message] = /^([\w$]*Error|[\w$]*Exception): ([^]*)$/.exec(headline) ?? [];
  return new ScriptError(name ?? thrown?.className ?? 'Error', cut(message ?? headline, LONGEST_PAGE_ERROR.message), stack);
}

function cut(text: string, maximumLength: number): string {
  return text.length > maximumLength ? `${text.slice(0, maximumLength - 1)}…` : text;
}
