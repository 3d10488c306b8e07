import { defineStore } from 'pinia';
import { ref } from 'vue';

/** Which section of the settings the user wants to see. The settings dialog shows it. */
export const useSettingsDialogStore = defineStore('settingsDialog', () => {
  const isOpen = ref(false);
  const activeSection = ref('account');

  function open(section = 'account'): void {
    activeSection.value = section;
    isOpen.value = true;
  }

  function close(): void {
    isOpen.value = false;
  }

  /** How often somebody wanted to see what lies behind it. */
  const uncoverRequests = ref(0);

  return { isOpen, activeSection, open, close, uncoverRequests };
});
