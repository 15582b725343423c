import { Component, type RefObject } from 'react'

interface PlaceKeeperProps {
  viewport: RefObject<HTMLElement | null>
  firstRowId: string | undefined
}

interface Place {
  readonly row: Element
  readonly bottom: number
}

/**
 * Keeps the first row in its place when others come in above it. Further down the browser does that, and more smoothly.
 * But it holds on to nothing at the very top, nor to a row that changes, as the first one does: an earlier row takes over
 * its time and its sender's name.
 */
export class PlaceKeeper extends Component<PlaceKeeperProps> {
  override getSnapshotBeforeUpdate({ firstRowId }: PlaceKeeperProps): Place | null {
    const container = this.props.viewport.current
    if (!container || firstRowId === this.props.firstRowId) return null
    for (const row of container.querySelectorAll('[data-message-id]')) {
      // The end of the row, since it changes at its beginning.
      const { height, bottom } = row.getBoundingClientRect()
      if (height > 0) return bottom > container.getBoundingClientRect().top ? { row, bottom } : null
    }
    return null
  }

  override componentDidUpdate(_props: PlaceKeeperProps, _state: unknown, place: Place | null) {
    const container = this.props.viewport.current
    if (container && place?.row.isConnected) {
      container.scrollTop += place.row.getBoundingClientRect().bottom - place.bottom
    }
  }

  override render() {
    return null
  }
}
