import { type Ref, type RefObject, useImperativeHandle, useRef } from 'react'

/** A reference to an element that both the component and its caller need. */
export function useSharedRef<Target>(callerRef: Ref<Target> | undefined): RefObject<Target | null> {
  const ref = useRef<Target>(null)
  useImperativeHandle<Target | null, Target | null>(callerRef, () => ref.current, [])
  return ref
}
