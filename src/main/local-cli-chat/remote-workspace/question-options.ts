import type {
  InteractionQuestion,
  InteractionRequest,
  InteractionResponse,
} from '#shared-types/local-cli-chat/messages.ts';

/** The name of an option for a browser that must not read its value, as that names a path. */
export const optionName = (index: number): string => `option-${index + 1}`;

/** The answer as the agent expects it. */
export function withOwnValues(
  response: InteractionResponse,
  asked: InteractionRequest | undefined,
): InteractionResponse {
  if (response.kind !== 'question' || asked?.kind !== 'question') return response;
  const valueOf = (question: InteractionQuestion | undefined, answer: string): string => {
    const options = question?.options ?? [];
    const isOwn = options.some(({ value }) => value === answer);
    return isOwn ? answer : (options.find((_, index) => optionName(index) === answer)?.value ?? answer);
  };
  const answers = response.answers.map(({ questionId, values }) => {
    const question = asked.questions.find((one) => one.questionId === questionId);
    return { questionId, values: values.map((value) => valueOf(question, value)) };
  });
  return { ...response, answers };
}
