/**
 * Runs `task` once with the next frame, however often it is asked for. A window that is not seen draws no frames; there
 * `latest`, in milliseconds, sees to it that the task runs.
 */
export function createFrameScheduler(task: () => void, { latest }: { latest?: number } = {}) {
  let frame: number | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function cancel(): void {
    if (frame !== undefined) cancelAnimationFrame(frame);
    clearTimeout(timer);
    frame = undefined;
  }

  function run(): void {
    cancel();
    task();
  }

  return {
    request(): void {
      if (frame !== undefined) return;
      frame = requestAnimationFrame(run);
      if (latest !== undefined) timer = setTimeout(run, latest);
    },
    /** Runs a task that waits now. */
    flush(): void {
      if (frame !== undefined) run();
    },
    cancel,
  };
}

/** Calls `callback` when what is on the way to the screen has been drawn; the answer withdraws it. */
export function afterNextPaint(callback: () => void): () => void {
  const second = createFrameScheduler(callback);
  const first = createFrameScheduler(second.request);
  first.request();
  return () => {
    first.cancel();
    second.cancel();
  };
}
