/**
 * Does the work again and again, each time so long after it has ended, until the returned function stops that. What fails
 * in the same way every time is told once.
 */
export function inRounds(pauseMs: number, work: () => unknown, tell: (failure: unknown) => void): () => void {
  let timer: NodeJS.Timeout | undefined;
  let lastFailure: string | undefined;
  let isStopped = false;
  const round = async () => {
    try {
      await work();
      lastFailure = undefined;
    } catch (caught) {
      if (String(caught) !== lastFailure) tell(caught);
      lastFailure = String(caught);
    }
    if (!isStopped) timer = setTimeout(round, pauseMs);
  };
  timer = setTimeout(round, pauseMs);
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
