import { createApi } from './pageApi.ts';
import type { BridgePort } from './src/platform/types.ts';

/** The platform runs this script with its end of the message channel. */
declare const port: BridgePort;

window.api = createApi(port);
// The welcome window's page can be there before the application is.
window.dispatchEvent(new Event('api-ready'));
