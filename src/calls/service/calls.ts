// Calls: who takes part in which. Pictures and sound go from page to page, or through a hosted service; never through
// this one.

import type { Subject } from '../../service/subject.ts';
import { boardCallHandlers } from './board-calls.ts';
import { readCallServers } from './call-servers.ts';
import { directCallHandlers } from './direct-calls.ts';
import { Rooms } from './rooms.ts';

export const calls: Subject = {
  name: 'calls',
  tables: [],
  handlers(service) {
    // The room of a board's call is the place of its events; nobody listens at those of direct calls.
    const rooms = new Rooms(service, (room) => service.streams.tell(room, { type: 'call' }));
    const servers = readCallServers();
    return [...boardCallHandlers(rooms, service, servers), ...directCallHandlers(service, rooms, servers)];
  },
};
