// Loaded into the application by measurements: tells how long its core was held up at most since it was last asked.

import { monitorEventLoopDelay } from 'node:perf_hooks';

const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
process.on('message', (message) => {
  if (message !== 'stall') return;
  process.send({ stall: delay.max / 1e6 });
  delay.reset();
});
