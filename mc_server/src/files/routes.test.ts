import fastify from 'fastify';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, test } from 'vitest';
import { put, setStage, tree } from '../jars/testing/stage';
import { TestService } from '../testing/service';

const stage = setStage();
