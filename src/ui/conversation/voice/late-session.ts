/** Gives the function back so that it does nothing once the session is over. */
type WhileOn = <Value>(act: (value: Value) => void) => (value: Value) => void

export interface LateSession<Session> {
  /** At once, or as soon as the session has begun. */
  tell(act: (session: Session) => void): void
  /** A session that has not begun never will, and what it still says counts for nothing. */
  end(stop: (session: Session) => void): void
}

/** Begins a session whose code comes with its first use. */
export function beginLate<Session>(
  load: (whileOn: WhileOn) => Promise<() => Session>,
  onFailure: () => void,
): LateSession<Session> {
  let isOver = false
  const whileOn: WhileOn = (act) => (value) => {
    if (!isOver) act(value)
  }
  const begun = load(whileOn).then(
    (begin) => (isOver ? null : begin()),
    () => {
      if (!isOver) onFailure()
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
