import type { ReactNode } from 'react'

/** Short facts, each under its name. Those without a value are left out. */
export function RequestTerms({ terms }: { terms: Readonly<Record<string, ReactNode>> }) {
  return (
    <dl className="request-terms">
      {Object.entries(terms).map(
        ([name, value]) =>
          value && (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  )
}
