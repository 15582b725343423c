import { Component, type ErrorInfo, type ReactNode } from 'react'

interface FallbackBoundaryProps {
  /** What the view shows. Once it has changed, the view is tried again. */
  subject: unknown
  fallback: ReactNode
  children: ReactNode
}

interface FallbackBoundaryState {
  subject: unknown
  hasFailed: boolean
}

/** Puts something simpler in the place of a view that fails, so that what stands around it stays. */
export class FallbackBoundary extends Component<FallbackBoundaryProps, FallbackBoundaryState> {
  override state: FallbackBoundaryState = { subject: this.props.subject, hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  static getDerivedStateFromProps({ subject }: FallbackBoundaryProps, state: FallbackBoundaryState) {
    return subject === state.subject ? null : { subject, hasFailed: false }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('Quillmar view failed', error, componentStack)
  }

  override render() {
    return this.state.hasFailed ? this.props.fallback : this.props.children
  }
}
