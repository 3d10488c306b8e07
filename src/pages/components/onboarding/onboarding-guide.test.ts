// @vitest-environment happy-dom
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startTestPage } from '#pages/auth/testing.ts';
import AccountDialogs from '#pages/components/agent/sidebar/AccountDialogs.vue';
import { useUiFeedbackStore } from '#pages/kit/ui-feedback.ts';
import { useLocale } from '#pages/messages/locale.ts';
import { useConnectionState } from '#pages/messaging/connection/connection-state.ts';
import { provideAccountServices } from '#pages/stores/billing/account-services.ts';
import type { CurrentSubscription } from '#pages/stores/billing/subscription-api.ts';
import { useSubscriptionStore } from '#pages/stores/billing/subscription.ts';
import { useSettingsDialogStore } from '#pages/stores/settings-dialog.ts';
import GuideSurface from './GuideSurface.vue';
import OnboardingGuideDialog from './OnboardingGuideDialog.vue';
import OnboardingTemplates from './OnboardingTemplates.vue';

// The dialogs are attached to the document, and press searches all of it; a dialog left from an
// earlier test would offer its buttons too.
enableAutoUnmount(afterEach);
// The tests find buttons by their English words.
beforeEach(() => useLocale().setLocale('en'));

/**
 * By default the user has a plan and it is in use; each test names only what differs.
 */
const subscription = (more: Partial<CurrentSubscription>) =>
  ({ hasVarluneEntitlement: true, activeTokenMode: 'varlune', ...more }) as CurrentSubscription;
/**
 * Shows one button while it is open, which closes it. Whether something was bought is told by the
 * subscription that is read afterwards, not by this dialog.
 */
const PlanSelectDialog = {
  props: ['modelValue'],
  emits: ['update:modelValue'],
  template: `<button v-if="modelValue" id="leave-plans" @click="$emit('update:modelValue', false)" />`,
};

/**
 * Opens the guide beside the account dialogs, since the plans are shown by the page and not by the
 * guide. The services, the desktop interface and the spies have to stand before anything is
 * mounted. The spies are handed back so that a test can change the subscription between two steps.
 */
async function openDialog(current: CurrentSubscription | null, isSignedIn = false) {
  startTestPage();
  provideAccountServices({ PlanSelectDialog });
  // Gives the same answer whichever vendor is asked, so either all agents are signed in or none
  // is.
  const checkVendorLogin = vi.fn(async () => ({
    state: isSignedIn ? 'verified' : 'credentials_missing',
    loggedIn: isSignedIn,
  }));
  vi.stubGlobal('desktopApi', { getPlatform: () => 'linux', getHomeDir: () => '/home/ann', checkVendorLogin });
  const store = useSubscriptionStore();
  const read = vi.spyOn(store, 'fetchCurrentSubscription').mockImplementation(async () => current);
  const change = vi
    .spyOn(store, 'switchTokenMode')
    .mockResolvedValue({ switched: true, requiresConfirmation: false, runningAgents: [] });
  mount(AccountDialogs, { attachTo: document.body });
  const dialog = mount(OnboardingGuideDialog, { props: { modelValue: true }, attachTo: document.body });
  await flushPromises();
  const press = async (text: string): Promise<void> => {
    // A label goes before the text, as a button with only an icon has no words. If no button
    // matches, the click throws and the test fails there.
    const named = (button: Element) => (button.getAttribute('aria-label') ?? button.textContent).includes(text);
    Array.from(document.querySelectorAll('button')).find(named)!.click();
    await flushPromises();
  };
  return { dialog, read, change, press };
}

// The last number is how often the token mode is switched: not at all when "varlune" is already
// active, once when it is "local".
it.each([
  ['a plan that is in use already', subscription({}), 'Subscribe to Varlune', ['varlune'], 0],
  ['a plan that was not in use', subscription({ activeTokenMode: 'local' }), 'Subscribe to Varlune', ['varlune'], 1],
])('%s ends it at once', async (_, current, card, completed, switches) => {
  const { dialog, press, change } = await openDialog(current);
  await press(card);
  expect(dialog.emitted('completed')).toEqual([completed]);
  expect(change).toHaveBeenCalledTimes(switches);
});

it('who has no plan sees them, and is back here without having bought one', async () => {
  const { dialog, press, read } = await openDialog(subscription({ hasVarluneEntitlement: false }));
  await press('Subscribe to Varlune');
  expect(dialog.emitted()).not.toHaveProperty('interrupted');
  // Each dialog of the plans tells how a payment goes, so there is only the one of the page.
  expect(dialog.findComponent(PlanSelectDialog).exists()).toBe(false);
  // Leaving the plans without a purchase reports an interruption but does not ask to close the
  // guide, so the user can choose again.
  document.querySelector<HTMLElement>('#leave-plans')!.click();
  await flushPromises();
  expect(dialog.emitted('interrupted')).toHaveLength(1);
  expect(dialog.emitted()).not.toHaveProperty('update:modelValue');

  await press('Subscribe to Varlune');
  // The new subscription has to be in place before the plans close, because what is read after
  // that decides between completed and interrupted.
  read.mockResolvedValue(subscription({}));
  document.querySelector<HTMLElement>('#leave-plans')!.click();
  await flushPromises();
  expect(dialog.emitted('completed')).toEqual([['varlune']]);
});

it('makes room for the settings when somebody leaves the plans for models of his own', async () => {
  const { dialog, press } = await openDialog(subscription({ hasVarluneEntitlement: false }));
  await press('Subscribe to Varlune');
  // The settings are opened first and the plans left second. With the settings open, the guide
  // also asks to be closed, unlike after a plain return from the plans.
  useSettingsDialogStore().open('model-providers');
  document.querySelector<HTMLElement>('#leave-plans')!.click();
  await flushPromises();
  expect(dialog.emitted()).toMatchObject({ interrupted: [[]], 'update:modelValue': [[false]] });
});

it('a service that does not answer is told of, and the choice stays open', async () => {
  // Null is what the store returns here when no subscription could be read. It must not pass for a
  // user without a plan, who would be led to the plans with no error shown.
  const { dialog, press } = await openDialog(null);
  await press('Subscribe to Varlune');
  expect(useUiFeedbackStore().toasts.map(({ type }) => type)).toEqual(['error']);
  expect(dialog.emitted('interrupted')).toHaveLength(1);
});

// Runs the same steps with and without a signed-in agent. "Continue" completes the guide only in
// the first case, and the token mode is left alone in both.
it.each([false, true])('the own sign-in counts once an agent has it: %s', async (isSignedIn) => {
  const { dialog, press, change } = await openDialog(subscription({ hasVarluneEntitlement: false }), isSignedIn);
  await press('Use my own');
  // Escape must not close the guide; the check for update:modelValue below would catch it. Only
  // the "Close" button does so.
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  await press('Continue');
  expect(dialog.emitted('completed')).toEqual(isSignedIn ? [['local']] : undefined);
  expect(dialog.emitted()).not.toHaveProperty('update:modelValue');
  expect(change).not.toHaveBeenCalled();
  await press('Close');
  expect(dialog.emitted('update:modelValue')).toEqual([[false]]);
});

it('a template is sent at once, and takes nothing away that was written before', async () => {
  startTestPage();
  useConnectionState().setConnected();
  const sent: string[] = [];
  const onSend = async (content: string) => sent.push(content);
  const surface = mount(GuideSurface, { props: { interactive: true, onSend } });
  const choose = async (prompt: string): Promise<void> => {
    // The event is raised on the templates themselves, so the test does not depend on which
    // templates are offered or how they look.
    surface.getComponent(OnboardingTemplates).vm.$emit('select', prompt);
    await flushPromises();
  };
  await choose('Plan my week.');
  expect(sent).toEqual(['Plan my week.']);
  const field = surface.get('textarea');
  // With words already in the field, the prompt goes below them after a blank line and nothing is
  // sent. The count of sent messages therefore stays at the one from the empty field.
  await field.setValue('I have thought of this:');
  await choose('Plan my week.');
  expect(sent).toHaveLength(1);
  expect(field.element.value).toBe('I have thought of this:\n\nPlan my week.');
});
