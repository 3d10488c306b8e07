import { useRouter } from 'vue-router';

/** Tells after a wait whether the user is still where he was: who has gone elsewhere meanwhile stays there. */
export function usePlace(): () => () => boolean {
  const router = useRouter();
  const place = (): unknown => {
    const { name, params } = router.currentRoute.value;
    return params.channelId ?? name;
  };
  return () => {
    const before = place();
    return () => place() === before;
  };
}
