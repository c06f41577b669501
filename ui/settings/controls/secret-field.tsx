import { type ComponentProps, useState } from 'react';
import { Button, TextField } from '#ui/kit';

interface SecretFieldProps extends Omit<ComponentProps<typeof TextField>, 'type' | 'trailing'> {
  /** What is asked for, such as "OpenAI API key". It names the field and its button for screen readers. */
  name: string;
}

/** A masked field with a button that shows its text. */
export function SecretField({ name, ...field }: SecretFieldProps) {
  const [shown, setShown] = useState(false);
  const verb = shown ? 'Hide' : 'Show';
  return (
    <TextField
      mono
      type={shown ? 'text' : 'password'}
      autoComplete="new-password"
      aria-label={name}
      trailing={
        <Button size="sm" tight aria-label={`${verb}, ${name}`} onClick={() => setShown(!shown)}>
          {verb}
        </Button>
      }
      {...field}
    />
  );
}
