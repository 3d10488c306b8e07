/** Listeners for one kind of news. A listener that fails does not keep the news from the others. */
export class Emitter<News> {
  readonly #listeners = new Set<(news: News) => void>();

  on(listener: (news: News) => void): () => void {
    const own = (news: News): void => listener(news);
    this.#listeners.add(own);
    return () => void this.#listeners.delete(own);
  }

  emit(news: News): void {
    const failures: unknown[] = [];
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener(news);
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw new AggregateError(failures, 'a listener failed');
  }
}
