export interface ImBinding {
  id: string;
  platform: 'telegram' | 'wechat';
  status: 'bound' | 'unbound';
  platformUsername?: string;
  externalUserId?: string;
  avatarUrl?: string;
}

/** Chat programs from which the person talks with his main agent. */
export const createImBindings = () => ({
  items: [] as ImBinding[],
  telegram: null as { botUsername: string } | null,
  wechat: null as { active: boolean } | null,
  /** Sign-in codes to the time when they were shown. */
  codes: new Map<string, number>(),
});
