// @vitest-environment happy-dom
import { enableAutoUnmount, mount } from '@vue/test-utils';
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InteractionRequest } from '#shared-types/local-cli-chat/codecs.ts';
import { useLocale } from '#pages/messages/locale.ts';
import LocalCliInteractionPanel from './LocalCliInteractionPanel.vue';

enableAutoUnmount(afterEach);
// A new Pinia for each test keeps what one test left in a store from reaching the next.
beforeEach(() => void setActivePinia(createPinia()));

const common = { interactionId: 'request' };

function open(request: InteractionRequest) {
  // An element has to be in the document to take the focus, so the panel is attached to it.
  const panel = mount(LocalCliInteractionPanel, { props: { request }, attachTo: document.body });
  // The text must match exactly, and the buttons are looked up anew at each call, so the helpers
  // see the panel as it is after an update.
  const button = (text: string) => panel.findAll('button').find((candidate) => candidate.text() === text)!;
  return { panel, button, buttons: () => panel.findAll('button').map((candidate) => candidate.text()) };
}

// Each row gives a name, the request, texts that must appear and the full list of buttons in
// order. The braces in "ls {value}" must come through untouched, since a command is not a message
// to be filled in. Empty scopes leave only the refusal, and an empty title or a missing server
// name falls back to the panel's own words.
test.each<[string, InteractionRequest, string[], string[]]>([
  [
    'a command, once',
    {
      ...common,
      kind: 'permission',
      subject: 'command_execution',
      scopes: ['once'],
      reason: 'Why',
      command: 'ls {value}',
    },
    ['Permission', 'Allow this command to run?', 'Why', 'Command: ls {value}'],
    ['Allow once', 'Deny'],
  ],
  [
    'nothing but a refusal',
    { ...common, kind: 'permission', subject: 'tool', scopes: [], toolName: 'Fetch' },
    ['Permission', 'Allow this tool to run?', 'Tool: Fetch'],
    ['Deny'],
  ],
  [
    'the end of planning',
    { ...common, kind: 'confirmation', subject: 'plan_exit', title: '', prompt: '' },
    ['Confirmation', 'Exit plan mode?', 'Exit plan mode and continue?'],
    ['Exit plan mode', 'Stay in plan mode'],
  ],
  [
    'a server without a name',
    { ...common, kind: 'mcp_elicitation', prompt: 'May I?' },
    ['MCP service request', 'Request from MCP service', 'May I?'],
    ['Accept', 'Decline'],
  ],
])('an agent asks for %s', (_, request, texts, names) => {
  const { panel, buttons } = open(request);
  // Runs of white space become one space, so that line breaks in the markup cannot split an
  // expected text.
  const shown = panel.text().replace(/\s+/g, ' ');
  for (const text of texts) expect(shown).toContain(text);
  expect(buttons()).toEqual(names);
});

test('answers are sent in the order of choice, with what the user wrote as he wrote it', async () => {
  const options = [
    { value: 'a', label: 'A' },
    { value: 'b', label: 'B', description: 'The second' },
  ];
  // The first question offers two options and a field for the user's own words; the second is
  // secret and therefore has a password field.
  const { panel, button } = open({
    ...common,
    kind: 'question',
    prompt: '',
    questions: [
      { questionId: 'choice', prompt: 'Which?', secret: false, options },
      { questionId: 'key', prompt: 'The key?', secret: true },
    ],
  });
  const isReady = () => !button('Submit answers').element.disabled;
  const [first, second] = panel.findAll('input[type="checkbox"]');
  const own = panel.get('input[type="text"]');
  const key = panel.get('input[type="password"]');

  await key.setValue('secret');
  // One answered question is not enough: the choice is still open.
  expect(isReady()).toBe(false);
  // B is chosen before A, and by the keyboard, so that the order of choice differs from the order
  // of the options.
  await second!.trigger('keydown', { key: 'Enter' });
  await first!.setValue(true);
  expect(isReady()).toBe(true);
  // Entering the empty field for own words makes the answer incomplete although two options are
  // chosen. Leaving it empty, by Tab or by losing the focus, makes the answer complete again.
  await own.trigger('focus');
  expect(isReady()).toBe(false);
  await own.trigger('keydown', { key: 'Tab' });
  expect(isReady()).toBe(true);
  await own.trigger('focus');
  await own.trigger('blur');
  expect(isReady()).toBe(true);
  await own.setValue(' mine ');
  // Enter during composition confirms a word in an input method and must not send the answers; the
  // plain Enter that follows does.
  await own.trigger('keydown', { key: 'Enter', isComposing: true });
  expect(panel.emitted('respond')).toBeUndefined();
  await own.trigger('keydown', { key: 'Enter' });

  // B stands before A as chosen, and the user's own text comes last with its spaces kept.
  const answers = [
    { questionId: 'choice', values: ['b', 'a', ' mine '] },
    { questionId: 'key', values: ['secret'] },
  ];
  expect(panel.emitted('respond')).toEqual([[{ kind: 'question', answers }]]);
});

test('an answer that was begun waits while the user looks elsewhere', async () => {
  const questions = [{ questionId: 'why', prompt: 'Why?', secret: false }];
  const request: InteractionRequest = { interactionId: 'begun', kind: 'question', prompt: '', questions };
  const { panel } = open(request);
  await panel.get('input').setValue('Because');
  // The first panel is gone before the second opens with the same interactionId, so the draft must
  // be held outside the component.
  panel.unmount();
  expect(open(request).panel.get('input').element.value).toBe('Because');
});

test('it speaks the language of the page, and takes one answer at a time', async () => {
  const { setLocale } = useLocale();
  setLocale('zh-Hans');
  const { panel, buttons } = open({ ...common, kind: 'permission', subject: 'other', scopes: ['once', 'session'] });
  expect(buttons()).toEqual(['允许一次', '本会话内允许', '拒绝']);
  // While an answer is being submitted all three buttons are disabled, the refusal included.
  await panel.setProps({ submitting: true });
  expect(panel.findAll('button:disabled')).toHaveLength(3);
  // No beforeEach here sets the language, so English is put back for the tests that follow.
  setLocale('en');
});

test('nothing of a command is hidden, and a change is shown before it is allowed', () => {
  const permission = { ...common, kind: 'permission' as const, scopes: ['once' as const] };
  // The command holds two invisible characters that change the direction of text. They must appear
  // as written-out escapes, and the line break must stay so that the second line is seen as a line
  // of its own.
  const command = open({ ...permission, subject: 'command_execution', command: 'ls # \u202Eyadot\u202C\nrm x' });
  expect(command.panel.get('code').element.textContent).toBe('ls # \\u{202e}yadot\\u{202c}\nrm x');
  const change = open({ ...permission, subject: 'file_change', targetPath: 'a.ts', diff: '@@ a.ts\n-one\n+two' });
  // The s flag lets the pattern run across lines, and the removed line must come before the added
  // one.
  expect(change.panel.get('.ui-diff').text()).toMatch(/-one.*\+two/s);
  const tool = open({ ...permission, subject: 'tool', toolName: 'Fetch', input: '{"url":"http://a"}' });
  expect(tool.panel.get('pre').text()).toBe('{"url":"http://a"}');
});

test('a plan is laid out like an answer, and shows the files that it names', async () => {
  const prompt = '# Plan\n\n1. **Look** at [it](/work/a.ts)';
  const { panel } = open({ ...common, kind: 'confirmation', subject: 'plan_exit', title: '', prompt });
  // The formatted plan is not there at once, so the check repeats until it is, for at most 60
  // seconds.
  await vi.waitFor(() => expect(panel.get('li strong').text()).toBe('Look'), 60_000);
  await panel.get('li a').trigger('click');
  expect(panel.emitted('locate-resource')).toMatchObject([[{ pathReference: { sourceText: '/work/a.ts' } }]]);
});
