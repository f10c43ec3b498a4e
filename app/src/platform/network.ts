import { networkInterfaces } from 'node:os';

/** Whether the computer is connected to any network. False is certain, true only means that trying is worth while. */
export function isOnline(): boolean {
  return Object.values(networkInterfaces()).flat().some(address => {
    return address !== undefined && !address.internal && !address.address.startsWith('fe80:');
  });
}
