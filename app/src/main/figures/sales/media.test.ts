/*
 * Checks how a file's extension and the words of its records decide the media class, and which
 * classes a filter lets through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyMedia, getExtension, type MediaClass, mediaMatches } from './media.ts';

// Rows with conflicting signs fix the order: vector, illustration, video, photo. An extension does
// not outrank words as such: tree.jpg with 'video' is a video. The last two rows show that a
// leading dot or one in a folder's name makes no extension.
for (const [filename, words, mediaClass] of [
  ['clip.mp4', 'photo generated', 'ai-videos'],
  ['clip.mp4', 'photo', 'videos'],
  ['logo.AI', 'photo generated', 'vectors'],
  ['tree.jpg', 'vector photo', 'vectors'],
  ['tree.jpg', 'illustration video', 'illustrations'],
  ['tree.jpg', 'video', 'videos'],
  ['tree.jpg', 'generated', 'ai-photos'],
  ['', 'photo', 'photos'],
  ['rain.wav', '', 'unknown'],
  ['.jpg', '', 'unknown'],
  ['a.jpg/rain', '', 'unknown'],
] as [string, string, MediaClass][]) {
  test(`"${filename}" with the words "${words}" is among ${mediaClass}`, () => {
    assert.equal(classifyMedia(getExtension(filename), words), mediaClass);
  });
}

test('the groups hold their classes', () => {
  const matching = (filter: Parameters<typeof mediaMatches>[1]) =>
    (['photos', 'ai-photos', 'videos', 'ai-videos', 'vectors', 'illustrations', 'unknown'] as const)
      .filter(mediaClass => mediaMatches(mediaClass, filter)).join(' ');
  assert.equal(matching('all-photos'), 'photos ai-photos vectors illustrations');
  assert.equal(matching('all-videos'), 'videos ai-videos');
  assert.equal(matching('photos'), 'photos');
  // Even 'unknown' passes here, so all seven classes remain.
  assert.equal(matching('all').split(' ').length, 7);
});
