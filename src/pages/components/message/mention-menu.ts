import { computed, reactive, shallowRef, watch, type ComputedRef } from 'vue';
import type { Draft } from '#pages/messaging/writing/draft.ts';
import { useAgents } from './agents.ts';
import type { MentionCandidate } from './MentionMenu.vue';
import { blocksOfLines, isMentioned, partsByMention, typedMembers } from './mentions.ts';

/** Whom and what a draft names, and the list that opens behind an "@". The focus stays in the text. */
export function useMentionMenu(
  draft: ComputedRef<Draft>,
  agents: ComputedRef<readonly (MentionCandidate & { readonly id: string })[]>,
) {
  const known = useAgents();
  /** Where the "@" stands whose name is being typed. */
  const typed = shallowRef<{ readonly at: number; readonly query: string }>();
  const close = (): void => void (typed.value = undefined);
  watch(draft, close);

  const candidates = computed<MentionCandidate[]>(() => {
    const tools = agents.value.flatMap(({ id }) => {
      const found = known.toolsOf(id);
      return found?.available ? found.tools : [];
    });
    const skills = new Map(tools.toReversed().map((tool) => [tool.name, { ...tool, kind: 'skill' as const }]));
    return [...agents.value, ...[...skills.values()].toReversed()];
  });
  const areSkillsLoading = computed(() => agents.value.some(({ id }) => known.areToolsLoading(id)));

  const blocks = computed(() => {
    const { text, mentions } = draft.value;
    const names = [...mentions.value.agents.map(({ name }) => name), ...mentions.value.skills];
    return blocksOfLines(text.value).map((block) => partsByMention(block, names));
  });

  /** Who is no longer named in the text is no longer meant. */
  function write(content: string): void {
    const { text, mentions } = draft.value;
    text.value = content;
    const { agents: named, skills } = mentions.value;
    const kept = {
      agents: named.filter(({ name }) => isMentioned(content, name)),
      skills: skills.filter((name) => isMentioned(content, name)),
    };
    if (kept.agents.length < named.length || kept.skills.length < skills.length) mentions.value = kept;
  }

  /** After every change of the text by the user. */
  function follow(caret: number): void {
    const [found, query] = /@([^\s@]*)$/.exec(draft.value.text.value.slice(0, caret)) ?? [];
    const isOpening = !typed.value;
    typed.value = found === undefined ? undefined : { at: caret - found.length, query: query!.toLowerCase() };
    if (typed.value) for (const { id } of agents.value) known.loadTools(id, isOpening);
  }

  /** In place of what is typed up to the caret. Answers where that goes on. */
  function pick({ kind, id, name }: MentionCandidate, caret: number): number {
    const { at } = typed.value!;
    const { text, mentions } = draft.value;
    const { agents: named, skills } = mentions.value;
    close();
    text.value = `${text.value.slice(0, at)}@${name} ${text.value.slice(caret)}`;
    mentions.value = {
      agents: kind === 'agent' && !named.some((agent) => agent.id === id) ? [...named, { id: id!, name }] : named,
      skills: kind === 'skill' && !skills.includes(name) ? [...skills, name] : skills,
    };
    return at + name.length + 2;
  }

  /** An agent whose name was typed is meant like one who was chosen, unless one of the people has it too. */
  function includeTyped(people: readonly string[]): void {
    const { text, mentions } = draft.value;
    const { agents: named, skills } = mentions.value;
    const members = [...agents.value, ...people.map((name) => ({ id: undefined, name }))];
    const found = typedMembers(text.value, members).flatMap(({ id, name }) =>
      id && !named.some((agent) => agent.id === id) ? [{ id, name }] : [],
    );
    if (found.length > 0) mentions.value = { agents: [...named, ...found], skills };
  }

  const isOpen = computed(() => typed.value !== undefined);
  const query = computed(() => typed.value?.query ?? '');
  return reactive({ isOpen, query, candidates, areSkillsLoading, blocks, write, follow, pick, includeTyped, close });
}
