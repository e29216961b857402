// What comes back for a live board. Whatever stands between here and the service may answer in its place, and an edit
// that counted as sent because of that would be lost.

import { fields, isList, isObject, isOneOf } from '../../model/reading.ts';
import { collections } from '../../model/scene.ts';
import type { LiveAnswer } from '../routes.ts';
import { unreachable } from './cloud-fetch.ts';

/** The answer, if it is one of the service's. */
export function liveAnswer(value: LiveAnswer): LiveAnswer {
  const { access, initialized, unchanged, revision, assets, scene, since, changes } = fields(value);
  const isWhole = isObject(scene) && collections.every((collection) => isList(scene[collection]));
  const isNews = Number.isSafeInteger(since) && isList(changes);
  const isState = Number.isSafeInteger(revision) && isList(assets) && (isWhole || isNews);
  if (isOneOf(access, ['owner', 'editor', 'viewer']) && (initialized === false || unchanged === true || isState))
    return value;
  throw unreachable(new Error('This is no answer of the online service.'));
}
