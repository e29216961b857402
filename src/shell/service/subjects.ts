// Every subject of the online service. A new one is one more line here.

import { assistant } from '../../assistant/service/assistant.ts';
import { calls } from '../../calls/service/calls.ts';
import { attachments } from '../../chat/service/attachments.ts';
import { conversations } from '../../chat/service/conversations.ts';
import { emoji } from '../../chat/service/emoji.ts';
import { gifKey } from '../../chat/service/gif-key.ts';
import { messages } from '../../chat/service/messages.ts';
import { accounts } from '../../cloud/service/accounts.ts';
import { boardMedia } from '../../cloud/service/board-media.ts';
import { boards } from '../../cloud/service/boards.ts';
import { liveBoards } from '../../cloud/service/live-boards.ts';
import { pages } from '../../cloud/service/pages/pages.ts';
import { usage } from '../../cloud/service/usage.ts';
import { notifications } from '../../people/service/notifications.ts';
import { people } from '../../people/service/people.ts';
import { profiles } from '../../people/service/profiles.ts';
import { tasks } from '../../people/service/tasks.ts';
import { reports } from '../../reports/service/reports.ts';
import { reviews } from '../../review/service/reviews.ts';
import type { Subject } from '../../service/subject.ts';
import { tableCalendars } from '../../tables/service/calendars.ts';
import { tableImages } from '../../tables/service/images.ts';
import { tableSharing } from '../../tables/service/sharing.ts';
import { tables } from '../../tables/service/tables.ts';
import { testUsers } from '../../test-users/service/test-users.ts';

/**
 * The list from which startService builds the service: it migrates the tables of these subjects,
 * puts their handlers into one router, merges their kinds of uploads, runs their tidy work in this
 * order, and asks each whether it still needs a resting service to stay. The command for a new
 * password also checks by this list whether the store is older. Names of upload kinds share one
 * object, so each must be used by one subject only, or the later in the list replaces the earlier.
 */
export const subjects: readonly Subject[] = [
  accounts,
  boards,
  boardMedia,
  liveBoards,
  pages,
  usage,
  reports,
  testUsers,
  people,
  emoji,
  profiles,
  tasks,
  notifications,
  conversations,
  messages,
  attachments,
  gifKey,
  reviews,
  calls,
  tables,
  tableSharing,
  tableImages,
  tableCalendars,
  assistant,
];
