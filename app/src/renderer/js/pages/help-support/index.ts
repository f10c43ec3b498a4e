/*
 * Binds the support dialog once, when the window fires app:ready.
 */
import { bindSupportDialog } from './supportDialog.ts';

window.addEventListener('app:ready', bindSupportDialog, { once: true });
