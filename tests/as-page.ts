import type { ActionTable } from '../src/bridge/bridge.ts';
import type { Handlers } from '../src/core/answers.ts';
import type { HostWindow } from '../src/platform/host.ts';

/** Asks the core's handlers as a page does, which may send anything. */
export const asPage =
  <Table extends ActionTable<Table>>(handlers: Handlers<Table>, window = {} as HostWindow) =>
  async (action: string, data?: unknown): Promise<unknown> =>
    handlers[action as keyof Table](data as never, window);
