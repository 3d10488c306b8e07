/*
 * Turns the steps of a user into methods for the tests, so that these speak of sessions, turns and
 * answers and not of selectors. Elements are found by their data-skin-id through part, and the
 * locators are looked up again at each use, so they stay valid while the page redraws. The
 * surroundings supply what lies outside the window: mailed codes, the path picked in a dialog and
 * the models' URL. Methods generally end by waiting for a visible result, so a caller can go
 * straight on. Roles and labels are matched in English, so speakEnglish comes before those that
 * use them.
 */
import { type Locator, type Page } from 'playwright-core';
import { delay } from '#app-shared/base/clock.ts';
import type { Surroundings } from './surroundings.ts';

/** What a user does in the window, in English. */
export class Workbench {
  readonly page: Page;
  readonly #surroundings: Surroundings;

  constructor(page: Page, surroundings: Surroundings) {
    this.page = page;
    this.#surroundings = surroundings;
  }

  part(skinId: string, options: { hasText?: string | RegExp; has?: Locator } = {}): Locator {
    return this.page.locator(`[data-skin-id="${skinId}"]`, options);
  }

  get composer(): Locator {
    return this.part('localCliDraftComposer-input');
  }

  get conversation(): Locator {
    return this.part('localCliHistoryTimeline-root');
  }

  /** The turns of the open conversation, oldest first. */
  get turns(): Locator {
    return this.part('localCliHistoryTimeline-local-cli-history-turn');
  }

  get question(): Locator {
    return this.part('localCliInteractionPanel-local-cli-interaction-panel');
  }

  /**
   * hasText matches a part of the text and ignores case, so "Parser" also finds "Parser (fork)".
   * Callers that need one session give a text that is unique at that time.
   */
  session(name: string | RegExp): Locator {
    return this.part('localCliWorkspaceSidebar-session', { hasText: name });
  }

  async chooseInSessionMenu(name: string, item: string): Promise<void> {
    // With several matches the uppermost session is taken; without first the click would fail on
    // more than one.
    await this.session(name).first().click({ button: 'right' });
    await this.page.getByRole('menuitem', { name: item, exact: true }).click();
  }

  async startNewChat(): Promise<void> {
    // Files beside the conversation have folded the sidebar.
    const expand = this.part('localCliChatView-expandSidebar');
    if (await expand.isVisible()) await expand.click();
    await this.part('localCliWorkspaceSidebar-newChat').click();
    await this.part('localCliChatView-welcome').waitFor();
  }

  /** Until the last turn says this and is over. */
  async waitForAnswer(text: string): Promise<void> {
    // Takes the last turn with exactly this text, so an equal answer from earlier does not count
    // when a newer one is already there.
    const turn = this.turns.filter({ has: this.page.getByText(text, { exact: true }) }).last();
    const part = (name: string): string => `[data-skin-id="localCliHistoryTimeline-local-cli-history-${name}"]`;
    // A footer that still contains the work part belongs to a running turn. The wait ends once the
    // footer is there without it, so text that has appeared but is still being followed by more is
    // not enough.
    await turn.locator(`${part('footer')}:not(:has(${part('work')}))`).waitFor();
  }

  async signIn(email: string): Promise<void> {
    await this.part('localCliWorkspaceSidebar-login').click();
    await this.signInOnPanel(email);
    await this.part('localCliWorkspaceSidebar-account').waitFor();
  }

  async signInOnPanel(email: string): Promise<void> {
    const panel = this.part('loginPanel-body');
    await panel.locator('input[type=email]').fill(email);
    await panel.getByRole('checkbox').check();
    await this.part('loginPanel-sendCodeButton').click();
    const digits = this.part('loginView-login-panel-otp-inputs-input');
    await digits.first().waitFor();
    // The code is looked up only after the boxes have appeared, and typed from the first one on.
    // If none was mailed, the text typed instead says so in the failing form.
    await digits.first().pressSequentially(this.#surroundings.signInCode(email) ?? 'no code was sent');
    await this.part('loginView-loginBtn').click();
    // The sign-in counts as done when the page has stored its session, which a caller without a
    // sidebar can rely on too.
    await this.page.waitForFunction(() => localStorage.getItem('varlune_auth'));
  }

  /** Before the sign-in the menu has a button of its own, afterwards it lies in that of the account. */
  async speakEnglish(): Promise<void> {
    const account = this.part('localCliWorkspaceSidebar-account');
    // At first neither button may be there, and isVisible does not wait. Without this line the
    // account menu could be taken for missing.
    await account.or(this.part('localCliWorkspaceSidebar-login')).waitFor();
    if (await account.isVisible()) await account.click();
    await this.part('localCliWorkspaceSidebar-language').click();
    await this.page.getByRole('menuitemradio', { name: 'English' }).click();
    await this.part('localCliWorkspaceSidebar-newChat', { hasText: 'New chat' }).waitFor();
  }

  async openProject(folder: string): Promise<void> {
    this.#surroundings.choosePath(folder);
    await this.part('localCliProjectPicker-trigger').click();
    await this.part('localCliProjectPicker-new').click();
    await this.part('localCliNewProjectDialog-directory').click();
    // Saving waits until the chosen path has come back from the dialog and is shown.
    await this.part('localCliNewProjectDialog-directory', { hasText: folder }).waitFor();
    await this.part('localCliNewProjectDialog-root').getByRole('button', { name: 'Save' }).click();
    await this.part('localCliNewProjectDialog-root').waitFor({ state: 'detached' });
  }

  /** A provider of the user's own, whose models are the playing ones. */
  async addProvider(name: string, key: string): Promise<void> {
    const { page } = this;
    await this.part('localCliExecutionSelector-trigger').click();
    await page.getByRole('menuitem', { name: 'Add provider' }).click();
    await this.part('modelProvidersView-add-provider-button').click();
    await page.getByLabel('Provider name').fill(name);
    await page.getByLabel('Base URL').fill(this.#surroundings.models.url);
    await page.getByLabel('API key', { exact: true }).first().fill(key);
    // Leaves the key field, so that its value is taken over before the models are ticked.
    await page.keyboard.press('Tab');
    for (const model of ['claude-sonnet-5', 'gpt-5.2'])
      await page.getByLabel(`Enable model ${model}`, { exact: true }).check();
    await page.getByRole('button', { name: 'Save custom model' }).click();
    await this.part('modelProvidersView-custom-supplier-card', { hasText: name }).waitFor();
    await this.part('settingsDialog-close').click();
  }

  async deleteProvider(name: string): Promise<void> {
    const { page } = this;
    await this.part('localCliExecutionSelector-trigger').click();
    await page.getByRole('menuitem', { name: 'Add provider' }).click();
    const card = this.part('modelProvidersView-custom-supplier-card', { hasText: name });
    await card.locator('[data-skin-id="modelProvidersView-provider-menu-button"]').click();
    await page.getByRole('menuitem', { name: 'Delete' }).click();
    await page.getByRole('button', { name: 'Delete configuration' }).click();
    await card.waitFor({ state: 'detached' });
    await this.part('settingsDialog-close').click();
  }

  async chooseModel(group: string, model: string): Promise<void> {
    await this.part('localCliExecutionSelector-trigger').click();
    await this.part('localCliExecutionSelector-group', { hasText: group }).click();
    await this.part('localCliExecutionSelector-model', { hasText: model }).click();
    // The trigger shows the chosen model, so the next message is not sent while the old one is
    // still set.
    await this.part('localCliExecutionSelector-trigger', { hasText: model }).waitFor();
  }

  writeInChannel(text: string, place = '.ui-main'): Promise<void> {
    return this.#sendFrom(this.page.locator(`${place} textarea`), text);
  }

  /** The lines are what the model plays, one answer each. */
  send(...lines: string[]): Promise<void> {
    return this.#sendFrom(this.composer, lines.join('\n'));
  }

  /**
   * Nothing leaves while the line is down, or while a conversation is still being opened. A question that comes first is
   * left to the test: another Enter would answer it.
   */
  async #sendFrom(field: Locator, text: string): Promise<void> {
    // The text is filled in once and only Enter is repeated, so an attempt that did not send
    // leaves it unchanged for the next.
    await field.fill(text);
    const question = this.page.getByRole('dialog').first();
    const limit = Date.now() + 60_000;
    while (Date.now() < limit) {
      await field.press('Enter');
      // Looks ten times, 50 milliseconds apart, which gives each Enter about half a second to work
      // before it is pressed again, for at most a minute in all.
      for (let look = 0; look < 10; look++) {
        // An empty field means that the message has left. An open dialog ends the loop as well,
        // even if the text is still in the field.
        if ((await question.isVisible()) || (await field.inputValue()) === '') return;
        await delay(50);
      }
    }
    throw new Error(`Enter does not send "${text}"`);
  }
}
