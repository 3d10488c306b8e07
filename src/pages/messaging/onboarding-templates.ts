/*
 * Keeps the suggestions for a first request to an agent, in the language last asked for.
 * `loadingCulture` names the one request whose answer still counts, and `loadedCulture` the
 * language of the templates at hand; together they prevent double loading and late overwriting.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { apiClient } from '#pages/client/index.ts';

/** Something that an agent can be asked for, to begin with. */
export interface OnboardingTemplate {
  readonly id: string;
  /** As it is shown. */
  readonly category: string;
  readonly title: string;
  readonly description: string;
  readonly prompt: string;
  readonly imageUrl?: string | null;
}

/** In one language at a time. */
export const useOnboardingTemplateStore = defineStore('onboardingTemplate', () => {
  const templates = shallowRef<readonly OnboardingTemplate[]>([]);
  const loadedCulture = ref<string | null>(null);
  const loadingCulture = ref<string | null>(null);

  async function loadTemplates(culture: string): Promise<void> {
    if (loadingCulture.value === culture) return;
    // Going back to the loaded language cancels the one under way: with `en` loaded and `de`
    // loading, a call for `en` sets null here, and the answer for `de` is dropped on arrival.
    loadingCulture.value = loadedCulture.value === culture ? null : culture;
    if (loadingCulture.value === null) return;
    const answer = await apiClient
      .get<OnboardingTemplate[]>('/onboarding-templates', { params: { culture } })
      .catch(() => null);
    if (loadingCulture.value !== culture) return;
    templates.value = answer ?? [];
    // A failed request leaves null and an empty list, so the next call for the same language tries
    // again.
    loadedCulture.value = answer && culture;
    loadingCulture.value = null;
  }

  // Sent without waiting, and a failure is ignored, so the click itself is never held up.
  const recordClick = (id: string): void =>
    void apiClient.post(`/onboarding-templates/${encodeURIComponent(id)}/click`).catch(() => {});

  return {
    templates,
    loading: computed(() => loadingCulture.value !== null),
    loaded: computed(() => loadedCulture.value !== null),
    loadedCulture,
    categories: computed(() => [...new Set(templates.value.map(({ category }) => category))]),
    templatesByCategory: (category: string) => templates.value.filter((template) => template.category === category),
    loadTemplates,
    recordClick,
  };
});
