/*
 * Two trials in the real view that print measurements instead of asserting them, so they fail only
 * when a step throws or a wait runs out. One leaves a task during its reply and comes back; the
 * other times the drawing of deeply nested SVG images.
 */
import { test } from 'vitest';
import { hold } from '#tests/view';
import { serveVisualizations } from '#tests/visualizations';
import { fenced, useTranscriptView } from './fixtures/transcript-view';
const { view, transcript, button, text, newTask, open, send, select } = useTranscriptView();
test('switch mid-stream', async () => {
  const [a,b]=[hold(),hold()];
  view.provider.script(['line\n\n'.repeat(60)+'one\n\n',a,'line\n\n'.repeat(60)+'two\n\n',b,'three']);
  const [t,u]=[await newTask(['q','a']),await newTask(['x','y'])];
  // The first hold is released while the other task is on screen, so the reply goes on out of
  // sight before its task is selected again.
  await open(t); await send(); await text('one').waitFor(); await select(u); a.release(); await view.page.waitForTimeout(400); await select(t);
  await text('two').waitFor(); b.release(); await text('three').waitFor(); await view.page.waitForTimeout(500);
  // The second figure is the distance from the bottom of the transcript: 0 means fully scrolled
  // down.
  console.log('SWITCH', await text('one').count(), await transcript().evaluate((a) => a.scrollHeight - a.scrollTop - a.clientHeight));
});
test('bombs', async () => {
  const lv=(f:(n:number)=>string)=>Array.from({length:6},(_,n)=>f(n)).join('');
  // Each level uses the one below it several times. Seven uses over six levels lead to 7^6 =
  // 117,649 uses of the first mask; nine inner vertices per path lead to 9^6 = 531,441 of the
  // first marker.
  const c:any={
   mask:['svg',`<svg width="99" height="99"><mask id="m0"><rect width="99" height="99" fill="#fff"/></mask>${lv(n=>`<mask id="m${n+1}">${`<rect width="99" height="99" fill="#fff" mask="url(#m${n})"/>`.repeat(7)}</mask>`)}<rect width="99" height="99" mask="url(#m6)"/></svg>`],
   marker:['svg',`<svg width="99" height="99"><marker id="m0"><rect width="9" height="9"/></marker>${lv(n=>`<marker id="m${n+1}"><path d="M0 0${'l.1 .1'.repeat(10)}" marker-mid="url(#m${n})"/></marker>`)}<path d="M0 0l1 1l1 1" marker-mid="url(#m6)"/></svg>`]};
  await open();
  // An alert ends the wait as well as an image does, so a refused drawing is timed too.
  for (const v of serveVisualizations(view,c)) { const id=await newTask(['q',{artifacts:[v]}]); const s=Date.now(); await select(id); await transcript().locator('img,[role=alert]').waitFor({state:'attached'});
   await view.page.evaluate(async()=>{await document.querySelector<HTMLImageElement>('[data-message-id] img')?.decode(); for(let i=0;i<4;i++)await new Promise(requestAnimationFrame)}); console.log('BOMB',v.title,Date.now()-s); }
},40000);
