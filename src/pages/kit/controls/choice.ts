import { moveByKey } from './item-keys.ts';

export interface ChoiceOption<Value> {
  readonly value: Value;
  readonly label: string;
  readonly disabled?: boolean;
}

/** In a row of choices the arrow keys choose at once, as they do in native radio buttons. */
export function chooseByKey(event: KeyboardEvent): void {
  const row = event.currentTarget as HTMLElement;
  moveByKey(event, [...row.querySelectorAll<HTMLElement>('button:not(:disabled)')], 'horizontal')?.click();
}
