/*
 * Gives the update window its `window.updateApi`. Calls go out as requests over the port, and
 * pushed snapshots come back to the callback given to `onChange`.
 */
import type { BridgePort } from './src/platform/types.ts';
import type { UpdateRequests, UpdateWindowSnapshot } from './src/shared/updates.ts';

/** The platform runs this script with its end of the message channel. */
declare const port: BridgePort;

window.updateApi = {
  state: () => request('update:state'),
  download: () => request('update:download'),
  install: () => request('update:install'),
  later: () => request('update:later'),
  quit: () => request('update:quit'),
  onChange: callback => port.subscribe('update:changed', snapshot => callback(snapshot as UpdateWindowSnapshot)),
};

/**
 * The cast checks nothing at run time: the channel's name alone decides the reply's type.
 */
function request<Name extends keyof UpdateRequests>(channel: Name): Promise<ReturnType<UpdateRequests[Name]>> {
  return port.request(channel) as Promise<ReturnType<UpdateRequests[Name]>>;
}
