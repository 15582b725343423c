import { Component, type ErrorInfo, type ReactNode } from 'react'
import { Button } from './button.tsx'
import { EmptyState } from './empty-state.tsx'

type ErrorBoundaryProps = {
  title?: string
  onClose?: (() => void) | undefined
  onError?: () => void
  /** More ways out than to try again. */
  actions?: (retry: () => void) => ReactNode
  /** What is shown: something else is another try. */
  resetKey?: unknown
  /** Of the notice that takes the place of the view. */
  className?: string
  children?: ReactNode
}

/** Keeps a failure to render inside its view, and offers to open the view again. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed: boolean; resetKey?: unknown }> {
  override state = { failed: false, resetKey: this.props.resetKey }

  static getDerivedStateFromProps({ resetKey }: ErrorBoundaryProps, state: { resetKey?: unknown }) {
    return resetKey === state.resetKey ? null : { failed: false, resetKey }
  }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('Quillmar view failed', error, componentStack)
    this.props.onError?.()
  }

  retry = () => this.setState({ failed: false })

  override render() {
    const { title = 'This panel couldn’t open', onClose, actions, className, children } = this.props
    if (!this.state.failed) return children
    return (
      <EmptyState
        role="alert"
        className={className}
        title={title}
        description="Try again to reopen this view."
        actions={
          <>
            <Button variant="outline" size="compact-md" autoFocus onClick={this.retry}>
              Try again
            </Button>
            {onClose && (
              <Button variant="ghost" size="compact-md" onClick={onClose}>
                Close panel
              </Button>
            )}
            {actions?.(this.retry)}
          </>
        }
      />
    )
  }
}
