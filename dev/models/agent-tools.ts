/*
 * Translates the commands of a script into tool calls that the asking agent understands. The names
 * of the offered tools decide which of two tables is built, and each entry takes the rest of its
 * command as one string and returns the parts of an answer. Both tables lean on the same parsers,
 * so a script reads alike for either agent. A command that a table lacks is undefined there, which
 * the caller has to reckon with.
 */
import { call, type OfferedTools, type Part } from './conversation.ts';

/** What a script's tool commands are in the words of one agent. */
export type AgentTools = Partial<Record<string, (argument: string) => Part[]>>;

/** Either agent may come over any of the services, so its tools tell which one asks. */
export const agentTools = (tools: OfferedTools): AgentTools =>
  tools.has('exec_command') || tools.has('exec') ? codexTools(tools) : claudeTools(tools);

/**
 * Turns a backslash followed by the letter n into a real line break, so an argument on one line
 * can carry a text of several.
 */
export const withBreaks = (text: string): string => text.replaceAll('\\n', '\n');

/**
 * Cuts at the first run of white space: "notes.md Hello there" gives "notes.md" and "Hello there".
 * A single word gives an empty rest. White space in front gives an empty head.
 */
export function headAndRest(text: string): [string, string] {
  const [, head = '', rest = ''] = /^(\S*)\s*([\s\S]*)$/.exec(text) ?? [];
  return [head, rest];
}

/**
 * The order matters: claudeTools lets the user pick several options in the second question.
 */
const QUESTIONS = [
  {
    header: 'Colour',
    question: 'Which colour?',
    options: [
      { label: 'Red', description: 'A warm one' },
      { label: 'Blue', description: 'A cold one' },
    ],
  },
  {
    header: 'Sizes',
    question: 'Which sizes?',
    options: [
      { label: 'S', description: 'Small' },
      { label: 'L', description: 'Large' },
    ],
  },
];

/** "Question? | Option | Option", or the usual two. */
function questionsIn(argument: string): typeof QUESTIONS {
  // "Size? | S | L" gives the question "Size?" and the labels "S" and "L".
  const [question = '', ...labels] = argument.split('|').map((part) => part.trim());
  // An argument without a bar holds no options, so its text is dropped and the usual questions are
  // asked.
  if (labels.length === 0) return QUESTIONS;
  return [{ header: 'Choice', question, options: labels.map((label) => ({ label, description: '' })) }];
}

function claudeTools(tools: OfferedTools): AgentTools {
  const agent = (script: string, inBackground: boolean): Part[] => [
    call(tools.has('Agent') ? 'Agent' : 'Task', {
      description: 'A small errand',
      subagent_type: 'general-purpose',
      prompt: withBreaks(script),
      run_in_background: inBackground,
    }),
  ];
  // On Windows without Git there is no other.
  const shell = tools.has('Bash') || !tools.has('PowerShell') ? 'Bash' : 'PowerShell';
  // Arguments go into the calls as they are; the offered tools only decide the names of the shell
  // and of the sub-agent tool.
  return {
    run: (command) => [call(shell, { command, description: `Run ${command}` })],
    bg: (command) => [call(shell, { command, description: `Run ${command}`, run_in_background: true })],
    read: (path) => [call('Read', { file_path: path })],
    write(argument) {
      const { path, text } = fileAndText(argument);
      // The text is given a closing line break, so "notes.md Hello" writes one complete line.
      return [call('Write', { file_path: path, content: `${text}\n` })];
    },
    edit(argument) {
      const { path, before, after } = fileAndChange(argument);
      return [call('Edit', { file_path: path, old_string: before, new_string: after })];
    },
    ask: (argument) => [
      call('AskUserQuestion', {
        questions: questionsIn(argument).map((question, index) => ({ ...question, multiSelect: index === 1 })),
      }),
    ],
    // One call per task, both in the same answer; codexTools sends its whole plan in one call.
    plan: () => [
      call('TaskCreate', { subject: 'First step', description: 'Do it', activeForm: 'Doing the first step' }),
      call('TaskCreate', { subject: 'Second step', description: 'Do it too' }),
    ],
    exitplan: () => [call('ExitPlanMode', { plan: '# Plan\n\n1. Look\n2. Change' })],
    agent: (script) => agent(script, false),
    agentbg: (script) => agent(script, true),
  };
}

function codexTools(tools: OfferedTools): AgentTools {
  // Calls a tool directly if it is offered by that name, or if there is no freeform "exec" to wrap
  // it in. All other entries go through here, so none needs to know which kind of model asks.
  const use = (name: string, input: Record<string, unknown> | string): Part => {
    // Newer models get one tool "exec" that runs JavaScript, in which the others are functions.
    if (tools.has(name) || !tools.get('exec')?.freeform) return call(name, input);
    // JSON is valid as a JavaScript literal, so quotes and line breaks in the input cannot end the
    // program early. For `ls` this gives `const r = await tools.exec_command({"cmd":"ls"});`.
    const program = `const r = await tools.${name}(${JSON.stringify(input)});`;
    return call('exec', `${program} text(typeof r === 'string' ? r : JSON.stringify(r));`);
  };
  const shell = (command: string, more = {}): Part => use('exec_command', { cmd: command, ...more });
  const patch = (...changes: string[]): Part[] => {
    const text = ['*** Begin Patch', ...changes, '*** End Patch'].join('\n');
    // A model that Codex does not know gets no tool for patches: it finds them in shell commands.
    const hasTool = tools.has('apply_patch') || tools.has('exec');
    // The quotes around EOF keep the shell from expanding dollar signs and backticks inside the
    // patch.
    return [hasTool ? use('apply_patch', text) : shell(`apply_patch <<'EOF'\n${text}\nEOF`)];
  };
  return {
    run: (command) => [shell(command)],
    // claudeTools has no such entry.
    escalate: (command) => [
      shell(command, {
        sandbox_permissions: 'require_escalated',
        justification: 'May I run this outside the sandbox?',
      }),
    ],
    read: (path) => [shell(`cat ${path}`)],
    write(argument) {
      const { path, text } = fileAndText(argument);
      // A patch wants a plus sign before each added line: "a" and "b" on two lines become "+a" and
      // "+b".
      return patch(`*** Add File: ${path}`, ...text.split('\n').map((line) => `+${line}`));
    },
    edit(argument) {
      const { path, before, after } = fileAndChange(argument);
      return patch(`*** Update File: ${path}`, '@@', `-${before}`, `+${after}`);
    },
    ask: (argument) => [
      use('request_user_input', {
        questions: questionsIn(argument).map((question) => ({ ...question, id: question.header.toLowerCase() })),
      }),
    ],
    plan: () => [
      use('update_plan', {
        explanation: 'Two steps',
        plan: [
          { step: 'First step', status: 'in_progress' },
          { step: 'Second step', status: 'pending' },
        ],
      }),
    ],
    agent: (script) => [use('spawn_agent', { message: withBreaks(script), task_name: 'errand' })],
  };
}

/**
 * Breaks are restored only after the path has been cut off, so the path stays as typed.
 */
function fileAndText(argument: string): { path: string; text: string } {
  const [path, text] = headAndRest(argument);
  return { path, text: withBreaks(text) };
}

/**
 * "a.txt Hello => Good morning" gives "Hello" and "Good morning", without the white space around
 * the arrow. With no arrow `after` is empty, so the edit removes the text.
 */
function fileAndChange(argument: string): { path: string; before: string; after: string } {
  const { path, text } = fileAndText(argument);
  const [before = '', after = ''] = text.split(/\s*=>\s*/);
  return { path, before, after };
}
