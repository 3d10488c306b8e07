/** For a long one over a slow line. One that stops coming halfway would never end. */
const LONGEST_ANSWER = 120_000;

/** Fails when the answer has not begun within `limit` milliseconds. A long one may take its time, but no more than two minutes. */
export async function fetchInTime(url: string | URL, request: RequestInit, limit: number): Promise<Response> {
  const tooLate = new AbortController();
  const giveUp = (): void => tooLate.abort(new Error('Network request failed'));
  const timer = setTimeout(giveUp, limit);
  const signal = request.signal ? AbortSignal.any([request.signal, tooLate.signal]) : tooLate.signal;
  try {
    const response = await fetch(url, { ...request, signal });
    setTimeout(giveUp, LONGEST_ANSWER);
    return response;
  } finally {
    clearTimeout(timer);
  }
}
