// The decoder for pictures from anywhere. It knows many more formats than a board takes, and each is a way in for a
// file that was made to do harm. Import it where a picture is read: loading it takes longer than all else in the core.

import sharp from 'sharp';

const formats = ['Png', 'Jpeg', 'Nsgif', 'Webp', 'Heif', 'Svg'];

sharp.block({ operation: ['VipsForeignLoad'] });
sharp.unblock({ operation: formats.map((format) => `VipsForeignLoad${format}`) });

// Many are read side by side, each by one thread.
sharp.concurrency(1);

export { sharp };
