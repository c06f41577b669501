import type { ApiToolCall, Fields } from '#bridge';
import { asString, fieldsOf, isRecord, parseJson } from '#services/base';

/** Assembles streamed fragments into tool calls. Providers number their fragments in many ways, or not at all. */
export class ToolCallSlots {
  /** In the order in which they were opened. */
  readonly calls: ApiToolCall[] = [];
  private readonly byIndex = new Map<number, ApiToolCall>();
  private lastWritten?: ApiToolCall;

  add(fragment: Fields): void {
    const id = asString(fragment.id);
    const part = fieldsOf(fragment.function);
    const name = asString(part.name);
    const call = this.slotFor(fragment.index, id, name);
    if (id) call.id = id;
    if (name) call.function.name = name;
    if (isRecord(fragment.extra_content)) call.extra_content = { ...call.extra_content, ...fragment.extra_content };
    call.function.arguments += asString(part.arguments) ?? '';
    this.lastWritten = call;
  }

  private slotFor(index: unknown, id?: string, name?: string): ApiToolCall {
    if (typeof index !== 'number') {
      const known = id ? this.calls.find((call) => call.id === id) : this.lastWritten;
      return known ?? this.open(Math.max(-1, ...this.byIndex.keys()) + 1);
    }
    const held = this.byIndex.get(index);
    if (!held) return this.open(index);
    // Some endpoints give every parallel call the index 0. From here on the index means the new call.
    const isNextCall = id && name && id !== held.id && parseJson(held.function.arguments) !== undefined;
    return isNextCall ? this.open(index) : held;
  }

  private open(index: number): ApiToolCall {
    const call: ApiToolCall = { id: '', type: 'function', function: { name: '', arguments: '' } };
    this.calls.push(call);
    this.byIndex.set(index, call);
    return call;
  }
}
