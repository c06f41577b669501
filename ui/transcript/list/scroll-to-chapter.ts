import { revealTranscript } from './reveal';

/** No "scrollend" comes when there was nothing to scroll. */
const LONGEST_GLIDE_MS = 1500;
const SETTLING_FRAMES = 6;

let jump = new AbortController();

/** Brings the chapter's divider to the top of the transcript, unless the user takes over on the way. */
export async function scrollToChapter(chapterId: string): Promise<void> {
  jump.abort();
  const thisJump = new AbortController();
  const { signal } = thisJump;
  jump = thisJump;

  revealTranscript();
  await nextFrame().then(nextFrame);
  const divider = document.querySelector(`[data-chapter-id="${CSS.escape(chapterId)}"]`);
  if (!divider || signal.aborted) return;

  for (const input of ['wheel', 'pointerdown', 'keydown']) {
    window.addEventListener(input, () => thisJump.abort(), { signal, capture: true, passive: true });
  }
  const glides = !matchMedia('(prefers-reduced-motion: reduce)').matches;
  if (glides) {
    divider.scrollIntoView({ behavior: 'smooth' });
    await new Promise((resolve) => {
      window.addEventListener('scrollend', resolve, { signal, capture: true });
      setTimeout(resolve, LONGEST_GLIDE_MS);
    });
  }
  // Rows get their true height only when they come near the view, which moves the divider.
  for (let frame = 0; frame < SETTLING_FRAMES && !signal.aborted; frame++) {
    divider.scrollIntoView();
    await nextFrame();
  }
  thisJump.abort();
}

function nextFrame(): Promise<number> {
  return new Promise(requestAnimationFrame);
}
