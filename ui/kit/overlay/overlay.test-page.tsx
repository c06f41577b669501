// A small frame with one overlay of each kind, which the test opens by name.

import { StrictMode, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { create } from 'zustand';
import {
  Button,
  ConfirmHost,
  Dialog,
  MenuRow,
  Modal,
  PopoverMenu,
  TextArea,
  TextField,
  Toast,
  ToastStack,
  ToolArguments,
} from '#ui/kit';

export { confirmAction } from '#ui/kit';

/**
 * The store lives outside React, so a test can open an overlay with `setState` while no component
 * is involved. The flags are independent, and several overlays can be open at once.
 */
export const useOpen = create(() => ({ drawer: false, editor: false, palette: false, approval: false, patch: '' }));
const show =
  (name: string, open = true) =>
  () =>
    useOpen.setState({ [name]: open });

/** What reached the application's own handlers. */
export const heard: string[] = [];
// This listens on the window in the bubbling phase, so an Escape that an overlay stops on its way
// never gets here. An empty list is therefore the sign that the overlay kept the key.
addEventListener('keydown', (event) => event.key === 'Escape' && heard.push('Escape'));

function Menu({ name }: { name: string }) {
  const [open, setOpen] = useState(false);
  const [subOpen, setSubOpen] = useState(false);
  const anchor = useRef<HTMLButtonElement>(null);
  const subAnchor = useRef<HTMLButtonElement>(null);
  // Both changes land in one render. The closing menu gives the focus back to its anchor, and the
  // editor then finds that button as the element to return to.
  const edit = () => {
    setOpen(false);
    show('editor')();
  };
  return (
    <>
      <Button ref={anchor} aria-expanded={open} onClick={() => setOpen(!open)}>
        {name}
      </Button>
      <PopoverMenu open={open} anchorRef={anchor} onClose={() => setOpen(false)} ariaLabel={name}>
        <MenuRow label="Edit" onSelect={edit} />
        <MenuRow label="Unavailable" disabled />
        <MenuRow label="More" ref={subAnchor} hasSubmenu onSelect={() => setSubOpen(true)} />
        <PopoverMenu open={subOpen} anchorRef={subAnchor} align="right-start" onClose={() => setSubOpen(false)}>
          <MenuRow label="Deeper" onSelect={() => heard.push('deeper')} />
        </PopoverMenu>
      </PopoverMenu>
    </>
  );
}

/** Its own state changes, so the dialog around it does not render again. */
function FleetingButtons() {
  // One value serves both buttons, so pressing "Remove me" after "Disable me" also enables the
  // first again.
  const [state, setState] = useState<'disabled' | 'removed'>();
  return (
    <div className="inline">
      <Button disabled={state === 'disabled'} onClick={() => setState('disabled')}>
        Disable me
      </Button>
      {state !== 'removed' && <Button onClick={() => setState('removed')}>Remove me</Button>}
    </div>
  );
}

/**
 * `busy` is never reset, so once sent, the form stays busy until it is closed. A second Enter must
 * then add no second "save".
 */
function Editor() {
  const [busy, setBusy] = useState(false);
  const save = () => {
    heard.push('save');
    setBusy(true);
  };
  // "Search" stands for a field that uses Escape itself: it prevents the default, and the dialog
  // must stay open.
  return (
    <Dialog
      title="Editor"
      closeLabel="Close"
      onClose={show('editor', false)}
      onSubmit={save}
      footer={
        <Button type="submit" variant="primary" busy={busy}>
          Save
        </Button>
      }
    >
      <TextField label="Name" autoFocus onBlur={() => heard.push('left the field')} />
      <TextField label="Search" onKeyDown={(event) => event.key === 'Escape' && event.preventDefault()} />
      <Menu name="Editor menu" />
      <FleetingButtons />
    </Dialog>
  );
}

/**
 * `last` comes after `patch`, so the end of the shown arguments lies behind the whole patch,
 * however long that is.
 */
function Approval({ patch }: { patch: string }) {
  const close = show('approval', false);
  return (
    <Dialog
      title="Approval"
      layer="decision"
      onClose={close}
      stretchFooter
      footer={
        <>
          <Button variant="secondary" size="lg" autoFocus onClick={close}>
            Deny
          </Button>
          <Button variant="primary" size="lg">
            Allow
          </Button>
        </>
      }
    >
      <ToolArguments args={{ patch, last: 'rm -rf' }} />
      <Menu name="Scope" />
    </Dialog>
  );
}

/**
 * The drawer's button is removed while the drawer is open. On closing, the old element is gone,
 * and the focus has to fall back to the field marked `data-chat-input`.
 */
function Frame() {
  const open = useOpen();
  return (
    <>
      {!open.drawer && <Button onClick={show('drawer')}>Open the drawer</Button>}
      <Menu name="Frame menu" />
      <TextArea aria-label="Message" data-chat-input />
      {open.approval && <Approval patch={open.patch} />}
      {open.drawer && <Modal aria-label="Drawer" layer="drawer" placement="right" onClose={show('drawer', false)} />}
      {open.editor && <Editor />}
      {open.palette && (
        <Modal aria-label="Palette" layer="commands" placement="top" onClose={show('palette', false)}>
          <TextField aria-label="Command" autoFocus />
        </Modal>
      )}
      <ConfirmHost />
      <ToastStack>
        <Toast type="info" message="A toast" onDismiss={() => heard.push('dismissed')} />
      </ToastStack>
    </>
  );
}

// In development, StrictMode runs each effect, its cleanup and the effect again on mounting, so
// the overlays' focus and listeners have to survive that too.
createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <Frame />
  </StrictMode>,
);
