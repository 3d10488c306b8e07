/** `npm run bench [names]`: what our own pieces take beside something known, as ratios. */
const benches: Record<string, () => Promise<void>> = {
  codecs: async () => (await import('./codecs.ts')).benchCodecs(),
  conversion: async () => (await import('#main/local-cli-chat/adapters/unified/conversion.bench.ts')).benchConversion(),
  reducer: async () => (await import('#main/local-cli-chat/runtime/reducer.bench.ts')).benchReducer(),
};

const chosen = process.argv.slice(2);
for (const [name, bench] of Object.entries(benches)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  console.log(`\n${name}`);
  await bench();
}
