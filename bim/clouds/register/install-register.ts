export { installRegistration } from './install';
