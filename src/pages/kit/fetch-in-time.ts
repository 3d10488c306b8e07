/** Fails when the answer has not begun within `limit` milliseconds. A long one may take its time. */
export async function fetchInTime(url: string | URL, request: RequestInit, limit: number): Promise<Response> {
  const tooLate = new AbortController();
  const timer = setTimeout(() => tooLate.abort(new Error('Network request failed')), limit);
  const signal = request.signal ? AbortSignal.any([request.signal, tooLate.signal]) : tooLate.signal;
  try {
    return await fetch(url, { ...request, signal });
  } finally {
    clearTimeout(timer);
  }
}
