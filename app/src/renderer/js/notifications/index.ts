import { onTranslation } from '../shell/translations.ts';
import { bindDrawer, refreshList } from './drawer.ts';

window.addEventListener('app:ready', () => {
  bindDrawer();
  void refreshList();
  // The times and the text of an empty list follow the language.
  onTranslation(() => void refreshList());
}, { once: true });
