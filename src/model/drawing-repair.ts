// An older assistant wrote its drawings in ways that no longer pass as a scene: type "line", or a shape that
// repeats the type. Whoever reads a stored board or a stored list of edits mends them first. What needs no
// mending is answered as the same object, which tells the reader that nothing has to be written back.

const typesAsShapes: readonly unknown[] = ['pen', 'highlighter', 'arrow', 'text'];

type Fields = Readonly<Record<string, unknown>>;

const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null;

export function repairDrawingRecord<T>(value: T): T {
  if (!isRecord(value)) return value;
  const { shape, type } = value;
  const isLine = type === 'line' && (shape === undefined || shape === 'line');
  if (!isLine && !(typesAsShapes.includes(type) && shape === type)) return value;
  const repaired: Record<string, unknown> = { ...value, type: isLine ? 'pen' : type };
  delete repaired['shape'];
  return repaired as T;
}

export function repairDrawingScene<T>(scene: T): T {
  if (!isRecord(scene) || !Array.isArray(scene['annotations'])) return scene;
  const annotations = mapped(scene['annotations'], repairDrawingRecord);
  return annotations === scene['annotations'] ? scene : { ...scene, annotations };
}

/** The entries of a journal, each with its `changes`. */
export function repairDrawingOperations<T>(operations: T): T {
  if (!Array.isArray(operations)) return operations;
  return mapped(operations, (entry) => {
    if (!isRecord(entry) || !Array.isArray(entry['changes'])) return entry;
    const changes = mapped(entry['changes'], repairChange);
    return changes === entry['changes'] ? entry : { ...entry, changes };
  }) as T;
}

function repairChange(change: unknown): unknown {
  if (!isRecord(change) || change['collection'] !== 'annotations') return change;
  let repaired = change;
  for (const field of ['create', 'expectedObject']) {
    const record = repairDrawingRecord(change[field]);
    if (record !== change[field]) repaired = { ...repaired, [field]: record };
  }
  const expected = repairGuard(change['expected']);
  return expected === change['expected'] ? repaired : { ...repaired, expected };
}

/** A guard names fields as they must stand, and has to expect what the repair makes of them. */
function repairGuard(expected: unknown): unknown {
  if (!isRecord(expected)) return expected;
  let repaired = expected;
  const { shape, type } = expected;
  if (isRecord(shape) && ['line', ...typesAsShapes].includes(shape['value']))
    repaired = { ...repaired, shape: { absent: true } };
  if (isRecord(type) && type['value'] === 'line') repaired = { ...repaired, type: { value: 'pen' } };
  return repaired;
}

/** The list with each entry repaired, or the same list if that changed none. */
function mapped(list: unknown[], repair: (entry: unknown) => unknown): unknown[] {
  const repaired = list.map(repair);
  return repaired.some((entry, place) => entry !== list[place]) ? repaired : list;
}
