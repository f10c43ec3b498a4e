import { isPackaged } from './runMode.ts';

/** The value of `--name=value`. Only a development run listens to its command line. */
export function readDevelopmentArgument(name: string): string | null {
  const prefix = `--${name}=`;
  const argument = isPackaged ? undefined : process.argv.findLast(text => text.startsWith(prefix));
  return argument?.slice(prefix.length) || null;
}
