/** What is tried again every few seconds can fail in the same way for days: that is told once, until it has worked. */
export class RecurringFailures {
  private readonly last = new Map<string, string>();

  /** Whether a failure has to be told: the work failed in another way the last time, or didn't fail. */
  isNews(work: string, text: string): boolean {
    const isNews = this.last.get(work) !== text;
    this.last.set(work, text);
    return isNews;
  }

  end(work: string): void {
    this.last.delete(work);
  }
}
