import { computed, ref } from 'vue';

interface StoredSwitch {
  /** What the switch shows until the host has answered. */
  readonly initial: boolean;
  read(): Promise<boolean>;
  /** Answers what the host has stored. */
  write(on: boolean): Promise<boolean>;
  onReadFailure(): void;
  onWriteFailure(): void;
}

/** A switch that always shows what the host has stored. */
export function useStoredSwitch({ initial, read, write, onReadFailure, onWriteFailure }: StoredSwitch) {
  const stored = ref(initial);
  const isBusy = ref(false);

  async function follow(answer: Promise<boolean>, onFailure: () => void): Promise<void> {
    isBusy.value = true;
    try {
      stored.value = await answer;
    } catch {
      onFailure();
    }
    isBusy.value = false;
  }
  void follow(read(), onReadFailure);

  const isOn = computed({ get: () => stored.value, set: (on) => void follow(write(on), onWriteFailure) });
  return { isOn, isBusy };
}
