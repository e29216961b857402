// The layers palette, with all that it takes to show and change layers and groups in it.

import { installLayers } from './layers.ts';
import { installNewLayers } from './new-layer.ts';

export function installPalette(): void {
  installLayers();
  installNewLayers();
}
