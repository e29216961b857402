// What the panel needs of the board's page. Only this folder reaches into it.

export { press } from '../../../canvas/page/board/command-table.ts';
export { boardLeaves, boardLoaded, sceneName } from '../../../canvas/page/board/scene.ts';
export { ofFile } from '../../../canvas/page/panels/keys.ts';
export { editable } from '../../../canvas/page/view/targets.ts';
export { isCovered } from '../../../canvas/page/view/world.ts';
