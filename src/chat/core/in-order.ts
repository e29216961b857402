// Messages go to the service one after the other, as they were written. When one gets no answer, whatever waits behind it comes
// back with it: others would read the answer before the question.

import { isPassing, statusOf } from '../../cloud/core/api.ts';
import { lanesOf } from '../../media/lanes.ts';

export function inOrder(): <T>(place: string, send: () => Promise<T>) => Promise<T> {
  const places = new Map<string, { inTurn: ReturnType<typeof lanesOf>; failure?: unknown }>();
  return (place, send) => {
    const line = places.get(place) ?? { inTurn: lanesOf(1) };
    places.set(place, line);
    const { failure } = line;
    return line.inTurn(async () => {
      if (line.failure !== failure) throw line.failure;
      return insistently(send).catch((error) => {
        if (isPassing(error)) line.failure = error;
        throw error;
      });
    });
  };
}

/** In milliseconds, until another connection is tried as well. */
const pause = 4000;
/** Whoever has just opened a board has that many connections, each of which is tried before there is a new one. */
const mostTries = 10;

/**
 * For calls that count once, however often they are made. After a change of network, several connections may seem open that
 * lead nowhere.
 */
export function insistently<T>(ask: () => Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    let [tries, running] = [0, 0];
    let timer: NodeJS.Timeout | undefined;
    const begin = (): void => {
      tries++;
      running++;
      clearTimeout(timer);
      if (tries < mostTries) timer = setTimeout(begin, pause).unref();
      ask().then(
        (answer) => {
          clearTimeout(timer);
          resolve(answer);
        },
        (error) => {
          running--;
          if (statusOf(error) === undefined && running) return;
          if (statusOf(error) === undefined && tries < 2) return begin();
          clearTimeout(timer);
          reject(error);
        },
      );
    };
    begin();
  });
}
