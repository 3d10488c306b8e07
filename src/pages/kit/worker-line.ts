export type WorkerFailure = 'construction_failed' | 'post_message_failed' | 'runtime_error' | 'invalid_message';

export interface WorkerLineOptions {
  readonly create: () => Worker;
  readonly onMessage: (message: unknown) => void;
  /** The worker is gone. What it still owed is the owner's to settle, and so is whether there is another try. */
  readonly onFailure: (reason: WorkerFailure) => void;
}

/** A worker that starts with its first message, and anew with the first one after a failure. */
export function createWorkerLine<Request>({ create, onMessage, onFailure }: WorkerLineOptions) {
  let worker: Worker | undefined;

  function stop(): void {
    worker?.terminate();
    worker = undefined;
  }

  function fail(reason: WorkerFailure): void {
    stop();
    onFailure(reason);
  }

  function open(): Worker {
    const own = create();
    own.onmessage = ({ data }) => onMessage(data);
    own.onmessageerror = () => fail('invalid_message');
    own.onerror = (event) => {
      event.preventDefault();
      fail('runtime_error');
    };
    return own;
  }

  return {
    post(request: Request): void {
      try {
        worker ??= open();
      } catch {
        fail('construction_failed');
        return;
      }
      try {
        worker.postMessage(request);
      } catch {
        fail('post_message_failed');
      }
    },
    /** For an owner that has found the worker's answers wrong. */
    stop,
  };
}
