/**
 * Lets the type checker accept imports of stylesheets for their effect.
 */
declare module "*.css";
