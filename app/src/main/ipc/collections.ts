import type { CollectionAssetQuery } from '../../shared/collections.ts';
import { handleRead, handleRequest } from '../common/channel.ts';
import type { Services } from '../services/index.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';
import { requirePlainObject, requireRecordId } from './arguments.ts';

export function registerCollectionHandlers({ collections }: Services): void {
  handleRead('collections:list', () => collections.listCollections());

  handleRead('collections:get', id => collections.getCollection(id));

  handleRead('collections:search-assets', query => collections.searchAssets((query ?? {}) as CollectionAssetQuery));

  handleRequest('collections:create', (event, settings) => {
    requireMainWindowSender(event, 'create collection');
    return collections.createCollection(requirePlainObject(settings, 'Collection settings'));
  });

  handleRequest('collections:update', (event, id, settings) => {
    requireMainWindowSender(event, 'update collection');
    const collectionId = requireRecordId(id, 'Collection ID');
    return collections.updateCollection(collectionId, requirePlainObject(settings, 'Collection settings'));
  });

  handleRequest('collections:delete', (event, id) => {
    requireMainWindowSender(event, 'delete collection');
    return collections.deleteCollection(requireRecordId(id, 'Collection ID'));
  });
}
