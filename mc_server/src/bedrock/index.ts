export { prepareBedrock, updateBedrockServer } from './servers';
