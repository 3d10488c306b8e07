import { shallowRef } from 'vue';

/** Reads one thing, one request at a time. `loading` is the request itself, not a mark that somebody must take back. */
export function createReader(read: () => Promise<boolean>) {
  const loading = shallowRef(false);
  let running: Promise<boolean> | undefined;
  let again = false;

  async function run(): Promise<boolean> {
    loading.value = true;
    let succeeded: boolean;
    do {
      again = false;
      succeeded = await read();
    } while (again);
    running = undefined;
    loading.value = false;
    return succeeded;
  }

  /** Shares a request that already runs. */
  const join = (): Promise<boolean> => (running ??= run());

  /** Tells what the host has now: a request that already runs is followed by another. */
  function fresh(): Promise<boolean> {
    again = running !== undefined;
    return join();
  }

  return { loading, join, fresh };
}
