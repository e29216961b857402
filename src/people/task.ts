// What members ask each other to look at or to do on a board.

export const taskKinds = ['task', 'mention'] as const;
export type TaskKind = (typeof taskKinds)[number];
export const priorities = ['low', 'normal', 'high', 'urgent'] as const;
export type Priority = (typeof priorities)[number];
export const targetKinds = ['item', 'group', 'annotation'] as const;
export type TargetKind = (typeof targetKinds)[number];

/** Written as the service sends it. */
export type Task = {
  id: string;
  kind: TaskKind;
  /** The name of whoever is asked. */
  assignee: string;
  title: string;
  notes: string;
  priority: Priority;
  /** Such as 2026-03-31; empty without one. */
  due_date: string;
  completed: boolean;
  /** The item, group or drawing that it is about. */
  target_id: string;
};

export type NewTask = {
  /** Chosen by the page: sent twice, it is still one task. */
  id: string;
  assigneeId: string;
  kind: TaskKind;
  title: string;
  notes: string;
  priority: Priority;
  dueDate: string;
  targetId: string;
  targetKind: TargetKind;
};
