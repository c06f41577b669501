import { type DragEvent, type HTMLAttributes, useMemo, useState } from 'react';
import { useSessionsStore } from '#ui/state';

export interface PinSorting {
  /** What makes the row of this task draggable, and a place to drag to. */
  dragProps(id: string): HTMLAttributes<HTMLElement>;
  move(id: string, step: -1 | 1): void;
}

/** Puts the pinned tasks in the user's order, by dragging or step by step. */
export function usePinSorting(): { draggedId: string | undefined; sorting: PinSorting } {
  const [draggedId, setDraggedId] = useState<string>();

  const sorting = useMemo((): PinSorting => {
    let drag: { id: string; overId: string; pointerY: number } | undefined;

    // A row cannot leave its project, so over another one it never arrives under the pointer. It therefore moves only
    // when the pointer enters a row: not while it rests on one, and not when a row slides beneath it.
    function dragOver(overId: string, event: DragEvent) {
      if (!drag) return;
      event.preventDefault();
      const entered = overId !== drag.overId && event.clientY !== drag.pointerY;
      drag = { id: drag.id, overId, pointerY: event.clientY };
      if (entered) movePin(drag.id, listedIds().indexOf(overId));
    }

    return {
      dragProps: (id) => ({
        draggable: true,
        onDragStart(event) {
          event.dataTransfer.effectAllowed = 'move';
          drag = { id, overId: id, pointerY: event.clientY };
          setDraggedId(id);
        },
        onDragEnter: (event) => dragOver(id, event),
        onDragOver: (event) => dragOver(id, event),
        onDragEnd() {
          drag = undefined;
          setDraggedId(undefined);
        },
      }),
      move: (id, step) => movePin(id, listedIds().indexOf(id) + step),
    };
  }, []);

  return { draggedId, sorting };
}

function listedIds(): string[] {
  return useSessionsStore.getState().entries.map((entry) => entry.id);
}

function movePin(id: string, place: number): void {
  const ids = listedIds();
  if (place < 0 || place >= ids.length || ids[place] === id) return;
  useSessionsStore.getState().reorderPinned(ids.filter((other) => other !== id).toSpliced(place, 0, id));
}
