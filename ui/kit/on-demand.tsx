import { type ComponentType, useEffect, useState } from 'react';

/**
 * A view whose code loads when it is first shown. React's `lazy` holds a view back for 300 ms once it has had to
 * wait, however soon the code arrives. A failed load goes to the nearest error boundary.
 */
export function onDemand<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined;

  return function OnDemand(props) {
    const [{ View, failure }, setState] = useState<{ View?: ComponentType<Props>; failure?: unknown }>({
      View: loaded,
    });
    useEffect(() => {
      if (View) return;
      load().then(
        (view) => {
          loaded = view;
          setState({ View: view });
        },
        (failure) => setState({ failure }),
      );
    }, [View, load]);
    if (failure) throw failure;
    return View && <View {...props} />;
  };
}
