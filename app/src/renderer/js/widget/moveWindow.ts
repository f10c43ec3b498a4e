/** Lets the user move a window without a title bar by this part of its page. */
export function moveWindowWith(handle: HTMLElement): void {
  let grip: { x: number; y: number } | null = null;

  handle.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    grip = { x: event.screenX - window.screenX, y: event.screenY - window.screenY };
    handle.setPointerCapture(event.pointerId);
  });
  handle.addEventListener('pointermove', event => {
    if (grip) window.moveTo(event.screenX - grip.x, event.screenY - grip.y);
  });
  handle.addEventListener('lostpointercapture', () => { grip = null; });
}
