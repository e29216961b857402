// Messages go to the service one after the other, as they were written. When one gets no answer, whatever waits behind it comes
// back with it: others would read the answer before the question.

import pLimit, { type LimitFunction } from 'p-limit';
import { isPassing } from '../../cloud/core/api.ts';

export function inOrder(): <T>(place: string, send: () => Promise<T>) => Promise<T> {
  const places = new Map<string, { inTurn: LimitFunction; failure?: unknown }>();
  return (place, send) => {
    const line = places.get(place) ?? { inTurn: pLimit(1) };
    places.set(place, line);
    const { failure } = line;
    return line.inTurn(async () => {
      if (line.failure !== failure) throw line.failure;
      return send().catch((error) => {
        if (isPassing(error)) line.failure = error;
        throw error;
      });
    });
  };
}
