import type { CloudAgentDetail } from '../records.ts';

export const profileTexts = ['name', 'description', 'systemPrompt'] as const;
type Profile = Partial<Pick<CloudAgentDetail, (typeof profileTexts)[number]>>;

/**
 * What somebody makes of the profile that he knows, laid over what others have made of it since. Answers null when they
 * have written into the same text.
 */
export function joinProfiles<Changes extends Profile>(changes: Changes, known: Profile, stored: Profile) {
  const joined = { ...changes };
  for (const text of profileTexts) {
    const [own, former, theirs] = [changes, known, stored].map((profile) => profile[text] || null);
    if (!(text in changes) || theirs === former || theirs === own) continue;
    if (own !== former) return null;
    Object.assign(joined, { [text]: theirs });
  }
  return joined;
}
