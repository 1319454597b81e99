export { isDeveloperCommand, StaffConsole } from "./staffConsole.ts";
