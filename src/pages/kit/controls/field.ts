import { computed, inject, provide, useId, type ComputedRef, type InjectionKey } from 'vue';

interface FieldAttributes {
  readonly id: string;
  readonly 'aria-describedby'?: string;
  readonly 'aria-invalid'?: 'true';
  readonly 'aria-required'?: 'true';
}

const fieldContext: InjectionKey<ComputedRef<FieldAttributes>> = Symbol('field');

/** Joins the one control inside a field to its label, hint and error. */
export function provideField(field: { readonly hint?: string; readonly error?: string; readonly required?: boolean }) {
  const id = useId();
  const attributes = computed<FieldAttributes>(() => ({
    id,
    ...((field.error || field.hint) && { 'aria-describedby': `${id}-hint` }),
    ...(field.error && { 'aria-invalid': 'true' }),
    ...(field.required && { 'aria-required': 'true' }),
  }));
  provide(fieldContext, attributes);
  return id;
}

export const useField = (): ComputedRef<FieldAttributes> | undefined => inject(fieldContext, undefined);
