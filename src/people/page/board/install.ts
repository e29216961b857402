// People on the board's page: the bell and the user's picture in the title bar, tasks about what lies on the board, and
// the names of members in its texts.

import { boardLeaves } from '../../../canvas/page/board/scene.ts';
import { hidePersonCard } from '../person-card.ts';
import { installSound } from '../sound.ts';
import { installMentionButtons } from './mentions.ts';
import { installTasks } from './tasks.ts';
import { installTitleBar } from './title-bar.ts';

export function installPeople(): void {
  installSound();
  installTitleBar();
  installTasks();
  installMentionButtons();
  boardLeaves.hear(hidePersonCard);
}
