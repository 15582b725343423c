import { Component, type ErrorInfo, type ReactNode } from 'react'
import { Button } from './button.tsx'
import { EmptyState } from './empty-state.tsx'

type ErrorBoundaryProps = { title?: string; onClose?: (() => void) | undefined; children?: ReactNode }

/** Keeps a failure to render inside its view, and offers to open the view again. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('Quillmar view failed', error, componentStack)
  }

  override render() {
    const { title = 'This panel couldn’t open', onClose, children } = this.props
    if (!this.state.failed) return children
    return (
      <EmptyState
        role="alert"
        title={title}
        description="Try again to reopen this view."
        actions={
          <>
            <Button variant="outline" size="compact-md" autoFocus onClick={() => this.setState({ failed: false })}>
              Try again
            </Button>
            {onClose && (
              <Button variant="ghost" size="compact-md" onClick={onClose}>
                Close panel
              </Button>
            )}
          </>
        }
      />
    )
  }
}
