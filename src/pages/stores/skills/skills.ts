import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { SingleFlight } from '#app-shared/base/queues.ts';
import { questionsTo } from '#pages/client/host-mirror.ts';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import type { FailedResult } from '#shared-types/local-cli-chat/errors.ts';
import type {
  PublicSkillInventory,
  RecommendedSkill,
  SkillImportFailure,
  SkillImportOutcome,
  SkillImportSession,
  SkillInventoryItem,
  SkillReplacementTarget,
  SkillResultEnvelope,
} from '#shared-types/skills.ts';
import { accountTicket, onAccountEnd } from '#pages/kit/account-scope.ts';
import { getLocalCliChatBridge } from '#pages/platform/index.ts';
import { fetchRecommendedSkillCatalog, recommendedSkillCards } from './recommended-skills.ts';
import { tellFailedOperation, tellOutcome } from './skill-feedback.ts';

const endedImports = ['skill_import_session_expired', 'skill_import_session_invalid'];

type SkillCall<T> = (api: LocalCliChatBridge) => Promise<SkillResultEnvelope<T>>;

/** The skills of this computer and those that the service recommends. How a change went is told wherever the user is. */
export const useLocalCliSkillsStore = defineStore('local-cli-skills', () => {
  const question = questionsTo(getLocalCliChatBridge);

  /** The data of the answer. A failure is told if somebody still waits for it. */
  async function ask<T>(call: SkillCall<T>, isAwaited = (): boolean => true): Promise<T | undefined> {
    const answer: SkillResultEnvelope<T> | FailedResult | undefined = await question(call);
    if (answer?.ok) return answer.data;
    if (answer && isAwaited()) tellFailedOperation(answer.error.code);
    return undefined;
  }

  // ---- What is there ----

  const inventory = shallowRef<PublicSkillInventory>();
  const recommendedCatalog = shallowRef<readonly RecommendedSkill[]>();
  /** Why the last reading has failed. */
  const inventoryError = shallowRef<{ readonly code?: string }>();
  const hasRecommendedError = ref(false);
  const query = ref('');
  const readings = new SingleFlight<'inventory' | 'recommended', void>();

  async function readInventory(reload: boolean): Promise<void> {
    const answer = await question((api) => api.listSkills({ reload }));
    if (!answer) return;
    if (answer.ok) inventory.value = answer.data;
    inventoryError.value = answer.ok ? undefined : answer.error;
  }

  const reload = (): Promise<void> => readings.fresh('inventory', () => readInventory(true));

  /** The host refuses to list while it changes something, and every change ends with a new list. */
  async function load({ force = false } = {}): Promise<void> {
    if (operating.value) return;
    await (force ? reload() : readings.run('inventory', () => readInventory(false)));
  }

  const loadRecommendedCatalog = (): Promise<void> =>
    readings.run('recommended', async () => {
      const account = accountTicket();
      const catalog = await fetchRecommendedSkillCatalog().catch(() => undefined);
      if (!account.isCurrent) return;
      hasRecommendedError.value = !catalog;
      if (catalog) recommendedCatalog.value = catalog;
    });

  // ---- What changes ----

  /** Whether skills are being installed or removed. */
  const operating = ref(false);
  /** The recommended one that is being installed or removed, from the press on and through pages that were left. */
  const changingId = ref<string>();

  async function change(work: () => Promise<SkillImportOutcome | undefined>): Promise<boolean> {
    const account = accountTicket();
    operating.value = true;
    const outcome = await work();
    if (!account.isCurrent) return false;
    if (outcome) tellOutcome(outcome.succeeded, outcome.failures);
    await reload();
    if (account.isCurrent) operating.value = false;
    return outcome !== undefined;
  }

  /** Whether the import is over. After a refusal it can be tried again, as long as the host still has it. */
  async function commit(
    { importSessionId }: SkillImportSession,
    candidateIds: string[],
    replaceCandidateIds: string[],
  ): Promise<boolean> {
    const request = { operationId: crypto.randomUUID(), importSessionId, candidateIds, replaceCandidateIds };
    let isGone = false;
    const isDone = await change(() =>
      ask(async (api) => {
        const answer = await api.commitSkillImport(request);
        isGone = !answer.ok && endedImports.includes(answer.error.code ?? '');
        return answer;
      }),
    );
    return isDone || isGone;
  }

  /** One after another: each removal gives the inventory another revision. */
  const remove = (skills: readonly SkillInventoryItem[]): Promise<boolean> =>
    change(async () => {
      const failures: SkillImportFailure[] = [];
      let succeeded = 0;
      for (const [index, { skillId }] of skills.entries()) {
        if (index > 0) await reload();
        const inventoryRevision = inventory.value?.inventoryRevision ?? '';
        const operationId = crypto.randomUUID();
        const outcome = await ask((api) => api.removeSkill({ operationId, skillId, inventoryRevision }));
        if (!outcome) return undefined;
        succeeded += outcome.succeeded;
        failures.push(...outcome.failures);
      }
      return { succeeded, failed: failures.length, failures };
    });

  // ---- What a source holds; nothing when the user has chosen none or when it has failed ----

  const inspectFolders = (replacement?: SkillReplacementTarget, isAwaited?: () => boolean) =>
    ask((api) => api.inspectFolderImport({ ...(replacement && { replacement }) }), isAwaited);
  /** Without a file the host asks for one. */
  const inspectArchive = (replacement?: SkillReplacementTarget, archiveFile?: File, isAwaited?: () => boolean) =>
    ask((api) => api.inspectArchiveImport({ replacement, archiveFile }), isAwaited);
  const inspectGitHub = (repositoryUrl: string, replacement?: SkillReplacementTarget, isAwaited?: () => boolean) =>
    ask((api) => api.inspectGitHubImport({ repositoryUrl, ...(replacement && { replacement }) }), isAwaited);

  /** What is to take the place of an installed skill. */
  async function replace(
    { skillId }: SkillInventoryItem,
    source: 'folder' | 'archive' | 'github',
    repositoryUrl?: string,
  ): Promise<SkillImportSession | undefined> {
    const replacement = { skillId, inventoryRevision: inventory.value?.inventoryRevision ?? '' };
    if (source === 'folder') return inspectFolders(replacement);
    if (source === 'archive') return inspectArchive(replacement);
    return repositoryUrl ? inspectGitHub(repositoryUrl, replacement) : undefined;
  }

  onAccountEnd(() => {
    readings.clear();
    query.value = '';
    inventory.value = inventoryError.value = recommendedCatalog.value = changingId.value = undefined;
    hasRecommendedError.value = operating.value = false;
  });

  return {
    inventory,
    query,
    filteredSkills: computed(() => matchingSkills(inventory.value?.items ?? [], query.value)),
    inventoryError,
    load,
    hasRecommendedError,
    loadRecommendedCatalog,
    recommendedCards: computed(
      () =>
        recommendedCatalog.value &&
        inventory.value &&
        recommendedSkillCards(recommendedCatalog.value, inventory.value.items),
    ),

    inspectFolders,
    inspectArchive,
    inspectGitHub,
    replace,
    inspectRecommended: (recommendedSkillId: string, packageRevision: number, replacement?: SkillReplacementTarget) =>
      ask((api) =>
        api.inspectRecommendedImport({ recommendedSkillId, packageRevision, ...(replacement && { replacement }) }),
      ),
    /** An import that the user does not want ends in silence. */
    async cancelImport({ importSessionId }: SkillImportSession): Promise<void> {
      await question((api) => api.cancelSkillImport({ importSessionId }));
    },

    operating,
    changingId,
    commit,
    remove,
  };
});

function matchingSkills(skills: readonly SkillInventoryItem[], query: string): readonly SkillInventoryItem[] {
  const wanted = query.trim().toLocaleLowerCase('en-US');
  return skills.filter(({ name, description }) =>
    [name, description].some((text) => text.toLocaleLowerCase('en-US').includes(wanted)),
  );
}
