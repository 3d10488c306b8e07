/** What the prompt above the composer says of a request. */
import { visibleText } from '#app-shared/base/visible-text.ts';
import type { InteractionRequest, InteractionRequestOf } from '#shared-types/local-cli-chat/codecs.ts';
import type { Translate } from '#pages/messages/locale.ts';

export interface PromptDetail {
  /** Words, with "{value}" where the command stands. */
  readonly text: string;
  /**
   * Kept apart from the text so that the command is never run through the message's placeholders:
   * braces in it stay as they are.
   */
  readonly command?: string;
}

export interface InteractionPromptTexts {
  readonly header: string;
  readonly title: string;
  readonly details: readonly PromptDetail[];
  /** What is going to happen to files. */
  readonly diff?: string;
  /** With what a tool is called. */
  readonly input?: string;
  readonly primary: string;
  readonly secondary: string;
}

const headers = {
  question: 'localCliChat.questionHeader',
  mcp_elicitation: 'localCliChat.mcpRequestHeader',
  confirmation: 'localCliChat.confirmationHeader',
  permission: 'localCliChat.permissionHeader',
} as const;

/**
 * Details, commands, diff and input all pass through visibleText, which writes out characters that
 * would otherwise not be seen. An empty diff or input adds no field at all, so a reader can test
 * for its presence.
 */
export const interactionPromptTexts = (request: InteractionRequest, t: Translate): InteractionPromptTexts => ({
  header: t(headers[request.kind]),
  title: titleOf(request, t),
  details: detailsOf(request, t).map(({ text, command }) => ({
    text: visibleText(text),
    ...(command !== undefined && { command: visibleText(command) }),
  })),
  ...('diff' in request && request.diff && { diff: visibleText(request.diff) }),
  ...('input' in request && request.input && { input: visibleText(request.input) }),
  ...buttonsOf(request, t),
});

function titleOf(request: InteractionRequest, t: Translate): string {
  // These requests are titled by their server, with a general name when serverName is missing or
  // empty.
  if (request.kind === 'mcp_elicitation') {
    return t('localCliChat.mcpRequestTitle', { server: request.serverName || t('localCliChat.mcpServiceFallback') });
  }
  // A subject goes before the request's own title: a 'plan_exit' with a title still gets the fixed
  // text for leaving plan mode. Only without a subject does the title count, and an empty one
  // gives way to the general title.
  if ('subject' in request && request.subject) return t(`localCliChat.interactionSubject.${request.subject}`);
  return ('title' in request && request.title) || t('localCliChat.interactionTitle');
}

function detailsOf(request: InteractionRequest, t: Translate): PromptDetail[] {
  const details: (PromptDetail | undefined)[] = [];
  // Empty or missing text is pushed as undefined and removed at the end, so the branches below can
  // pass optional fields without checking them.
  const say = (text: string | undefined): number => details.push(text ? { text } : undefined);
  // Without a value the label is not translated either, so no label stands alone.
  const name = (label: string, value: string | undefined): number =>
    say(value && t(`localCliChat.interactionDetail.${label}`, { value }));

  if (request.kind === 'mcp_elicitation') {
    say(t('localCliChat.mcpRequestGuidance'));
    say(request.prompt);
  } else if (request.kind === 'confirmation') {
    // A prompt of its own comes first; an empty one is replaced only for 'plan_exit', and
    // otherwise there is no detail.
    say(request.prompt || (request.subject === 'plan_exit' ? t('localCliChat.planExitPrompt') : ''));
  } else if (request.kind === 'permission') {
    say(request.reason);
    if (request.subject === 'command_execution') {
      const { command } = request;
      // The text is translated without a value on purpose: "{value}" has to remain in it as the
      // place for the command.
      if (command) details.push({ text: t('localCliChat.interactionDetail.command'), command });
      name('workingDirectory', request.workingDirectory);
    } else if (request.subject === 'file_change') name('targetPath', request.targetPath);
    else if (request.subject === 'tool' || request.subject === 'other') name('toolName', request.toolName);
  }
  return details.filter((detail) => detail !== undefined);
}

/**
 * Questions and permissions share the last return; the other two kinds leave earlier with words of
 * their own.
 */
function buttonsOf(request: InteractionRequest, t: Translate): { primary: string; secondary: string } {
  if (request.kind === 'mcp_elicitation') {
    return { primary: t('localCliChat.mcpRequestAccept'), secondary: t('localCliChat.mcpRequestDecline') };
  }
  if (request.kind === 'confirmation') return confirmationButtons(request, t);
  return { primary: t('localCliChat.submitAnswers'), secondary: t('localCliChat.cancel') };
}

function confirmationButtons(
  { subject, confirmLabel, cancelLabel }: InteractionRequestOf<'confirmation'>,
  t: Translate,
): { primary: string; secondary: string } {
  // Labels that come with the request win. A missing one is filled in by itself, so a request may
  // bring its own confirmLabel and still get the standard word for the other button.
  const isPlanExit = subject === 'plan_exit';
  return {
    primary: confirmLabel ?? t(isPlanExit ? 'localCliChat.planExitConfirm' : 'localCliChat.confirm'),
    secondary: cancelLabel ?? t(isPlanExit ? 'localCliChat.planExitCancel' : 'localCliChat.cancel'),
  };
}
