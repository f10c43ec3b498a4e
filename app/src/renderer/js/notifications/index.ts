import { bindDrawer, refreshList } from './drawer.ts';

window.addEventListener('app:ready', () => {
  bindDrawer();
  void refreshList();
  // The times and the text of an empty list follow the language.
  new MutationObserver(() => void refreshList())
    .observe(document.documentElement, { attributes: true, attributeFilter: ['lang'] });
}, { once: true });
