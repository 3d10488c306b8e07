import { expect, it } from 'vitest';
import { cases } from './testing/history-cases.ts';
import { playRandom, replay } from './testing/histories.ts';

it.each(Object.entries(cases))('keeps its promises when %s', async (_, history) => {
  expect(await replay(history.split(', '))).toBeUndefined();
});

/** HISTORIES=100000 FIRST_SEED=1 plays more of them. A broken one is shown as short as it can be. */
it('keeps its promises whatever happens', { timeout: 3_600_000 }, async () => {
  const first = Number(process.env.FIRST_SEED ?? 1);
  const count = Number(process.env.HISTORIES ?? 700);
  for (let seed = first; seed < first + count; seed++) {
    expect(await playRandom(seed), `seed ${seed}`).toBeUndefined();
  }
});
