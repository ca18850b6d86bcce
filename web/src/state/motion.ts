// Whether somebody has asked their system for less movement.
export const isMotionReduced = (): boolean => matchMedia("(prefers-reduced-motion: reduce)").matches;

// For whatever scrolls by itself.
export const scrolling = (): ScrollBehavior => (isMotionReduced() ? "auto" : "smooth");
