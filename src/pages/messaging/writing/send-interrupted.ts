const name = 'VarluneMessageSendInterrupted';

/** For a message that was stopped and whose user knows why already. */
export const createMessageSendInterruptedError = (): Error =>
  Object.assign(new Error('Message send interrupted'), { name });

export const isMessageSendInterrupted = (value: unknown): boolean => value instanceof Error && value.name === name;
