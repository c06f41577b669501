/** Every upward call between domains is wired here, and nowhere else. */
export function fillSlots(): void {}
