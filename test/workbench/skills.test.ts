import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { LocalCliChatBridge } from '#shared-types/local-cli-chat/bridge.ts';
import { Desk } from './desk.ts';

/** In the page. */
declare const varlune: { localCliChat: LocalCliChatBridge };

const PATIENT = { timeout: 30_000 };

let desk: Desk;
beforeAll(async () => {
  desk = await Desk.ready();
});
beforeEach(({ onTestFailed, task }) => onTestFailed(() => desk.tellFailure(task.name)));
afterAll(() => desk?.close());

async function importSkill(name: string, text: string): Promise<void> {
  const folder = join(desk.surroundings.folder, 'own', name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'SKILL.md'), `---\nname: ${name}\ndescription: Greets people\n---\n${text}\n`);
  mkdirSync(join(folder, 'agents'), { recursive: true });
  writeFileSync(join(folder, 'agents/openai.yaml'), 'interface:\n  icon_small: icon.png\n');
  cpSync('src/main/tray/taskbar-badges/1.png', join(folder, 'icon.png'));
  desk.surroundings.choosePath(folder);
  const outcome = await desk.page.evaluate(async () => {
    const { localCliChat } = varlune;
    const review = await localCliChat.inspectFolderImport();
    if (!review.ok || !review.data) return review;
    const { importSessionId, candidates } = review.data;
    const candidateIds = candidates.map(({ candidateId }) => candidateId);
    const operationId = crypto.randomUUID();
    return localCliChat.commitSkillImport({ operationId, importSessionId, candidateIds, replaceCandidateIds: [] });
  });
  expect(outcome).toEqual({ ok: true, data: { succeeded: 1, failed: 0, failures: [] } });
}

const option = (name: string) => desk.workbench.part('localCliDraftComposer-commandOption', { hasText: name });

/** Picks the skill from the menu and waits until the model has been told its text. */
async function useSkill(name: string, text: string): Promise<void> {
  const { composer } = desk.workbench;
  await composer.fill('');
  await composer.pressSequentially(`/${name}`);
  await option(name).click();
  await composer.press('Enter');
  await expect.poll(() => JSON.stringify(desk.surroundings.models.requests), PATIENT).toContain(text);
}

test('an imported skill is on offer in the composer, and Claude Code follows it', async () => {
  await importSkill('greeting', 'Say hello to everybody.');
  await useSkill('greeting', 'Say hello to everybody.');

  const { workbench } = desk;
  await workbench.part('localCliSessionActions-summary').click();
  await workbench.part('localCliSessionSummaryPopover-row', { hasText: 'Skill' }).click();
  await workbench.part('localCliSessionDetailPanel-skill', { hasText: 'greeting' }).waitFor();
  await workbench.part('localCliSessionDetailPanel-close').click();
});

test('its icon is shown', async () => {
  const width = await desk.page.evaluate(async () => {
    const listed = await varlune.localCliChat.listSkills({});
    const icon = listed.ok ? listed.data.items[0]?.icon : undefined;
    const image = new Image();
    image.src = icon?.kind === 'custom' ? icon.url : '';
    await image.decode();
    return image.naturalWidth;
  });
  expect(width).toBeGreaterThan(0);
});

test('the running conversation gets a further one, and loses it when it is removed', async () => {
  await importSkill('farewell', 'Wave at the door.');
  await useSkill('farewell', 'Wave at the door.');
  const removed = await desk.page.evaluate(async () => {
    const { localCliChat } = varlune;
    const listed = await localCliChat.listSkills({ query: 'farewell' });
    if (!listed.ok) return listed;
    const { items, inventoryRevision } = listed.data;
    const operationId = crypto.randomUUID();
    return localCliChat.removeSkill({ operationId, skillId: items[0]!.skillId, inventoryRevision });
  });
  expect(removed).toMatchObject({ data: { succeeded: 1 } });
  await desk.workbench.composer.pressSequentially('/');
  await option('greeting').waitFor();
  expect(await option('farewell').count()).toBe(0);
});
