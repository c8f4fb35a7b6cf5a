/** Width of the panels that bring a form in from the right, in pixels. */
export const sliderWidth = 320;

/** Milliseconds that a panel takes to open or close. */
export const sliderAnimationDuration = 200;

/** How long a spinner that plays only once is visible, in milliseconds. */
export const AUTO_ANIMATION_DURATION = 2000;
