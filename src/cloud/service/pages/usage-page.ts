// What the workspace uses, for its owner.

import { type Bytes, get } from '../../../bridge/route.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { workspaceOwnerOnPage } from '../guards.ts';
import { alerts, disk } from '../usage.ts';
import { homePage, icon, moment } from './frame.ts';
import { html } from './html.ts';

const room = (bytes: number): string =>
  bytes < 1e9 ? `${Math.round(bytes / 1e6)} MB` : `${(bytes / 1e9).toFixed(1)} GB`;

export function usagePages(service: Service): Handler[] {
  return [
    on(get('/usage')<{ answer: Bytes }>(), workspaceOwnerOnPage, async ({ account }) => {
      const [{ free, size }, open, used] = [await disk(service), await alerts(service), await service.files.size()];
      const row = (label: string, bytes: number) => html`<dt>${label}</dt><dd>${room(bytes)}</dd>`;
      return homePage(
        service,
        account,
        { title: 'Usage & costs', place: 'usage' },
        html`<h1>Usage &amp; costs</h1>
          ${open.map(
            ({ message, began_at }) =>
              html`<section class="panel alert">
                ${icon('alert')}
                <div>
                  <strong>${message}</strong>
                  <p>
                    ${room(free)} are free. Boards can’t be saved without room. Since
                    ${moment(began_at, service.now(), true)}.
                  </p>
                </div>
              </section>`,
          )}
          <section class="panel">
            <h2>Disk</h2>
            <meter max="${size}" value="${size - free}" aria-label="Used of the disk">
              ${Math.round((1 - free / size) * 100)} %
            </meter>
            <dl>${row('Boards and media', used)} ${row('Free', free)}</dl>
          </section>`,
      );
    }),
  ];
}
