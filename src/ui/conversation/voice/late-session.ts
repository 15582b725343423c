export interface LateSession<Session> {
  /** At once, or as soon as the session has begun. */
  tell(act: (session: Session) => void): void
  /** A session that has not begun never will. */
  end(stop: (session: Session) => void): void
}

/** Begins a session whose code comes with its first use. */
export function beginLate<Session>(
  load: () => Promise<() => Session>,
  onFailure: (error: unknown) => void,
): LateSession<Session> {
  let isOver = false
  const begun = load().then(
    (begin) => (isOver ? null : begin()),
    (error: unknown) => {
      if (!isOver) onFailure(error)
      return null
    },
  )
  const tell = (act: (session: Session) => void) => void begun.then((session) => session && act(session))
  return {
    tell,
    end(stop) {
      isOver = true
      tell(stop)
    },
  }
}
