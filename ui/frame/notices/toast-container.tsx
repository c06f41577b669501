/*
 * Draws the toasts of the shared store in their stored order and hands a dismissed one's id back
 * to it.
 */
import { Toast, ToastStack } from '#ui/kit';
import { useToastStore } from '#ui/state';

export function ToastContainer() {
  const toasts = useToastStore((store) => store.toasts);
  const { dismiss } = useToastStore.getState();
  return (
    <ToastStack>
      {toasts.map(({ id, type, message }) => (
        <Toast key={id} type={type} message={message} onDismiss={() => dismiss(id)} />
      ))}
    </ToastStack>
  );
}
