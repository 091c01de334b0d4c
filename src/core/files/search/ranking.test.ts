import { expect, test } from 'vitest';
import { queryOf, rank } from './ranking.ts';

const PATHS = `
README.md
build.gradle
settings.gradle
app/build.gradle
app/src/main/java/org/harbor/HarborApplication.java
app/src/main/java/org/harbor/HarborApplicationRunListener.java
app/src/main/java/org/harbor/HarborApplicationRunListeners.java
app/src/main/java/org/harbor/ApplicationContextFactory.java
app/src/main/java/org/harbor/SharedApproach.java
app/src/main/java/org/harbor/config/ConfigDataEnvironment.java
app/src/main/java/org/harbor/config/ConfigDataEnvironmentContributor.java
app/src/main/java/org/harbor/config/ConfigDataEnvironmentPostProcessor.java
app/src/main/java/org/harbor/config/CodecDecoder.java
app/src/main/java/org/harbor/json/JsonParser.java
app/src/main/java/org/harbor/json/AbstractJsonParser.java
app/src/main/resources/application.yml
app/src/test/java/org/harbor/HarborApplicationTests.java
app/src/test/java/org/harbor/json/JsonParserTests.java
modules/jdbc/build.gradle
modules/jdbc/src/main/java/org/harbor/jdbc/DataSourceBuilder.java
modules/jdbc/src/test/java/org/harbor/jdbc/DataSourceBuilderTests.java
modules/cassandra/src/main/java/org/harbor/CassandraDriver.java
modules/web/README.md
modules/web/src/editor/code-editor.test.ts
modules/web/src/editor/code-editor.ts
modules/web/src/editor/commands.ts
modules/web/src/index.ts
modules/web/src/panes/index.ts
modules/web/src/tab_strip.py
docs/decoder.md
`
  .trim()
  .split('\n');

function first(typed: string): string {
  const query = queryOf(typed);
  const worth = (path: string) => rank(path, path.toLowerCase(), path.lastIndexOf('/') + 1, query);
  return PATHS.toSorted((one, other) => worth(other) - worth(one))[0]!
    .split('/')
    .slice(-2)
    .join('/');
}

test.each([
  ['HarApp', 'harbor/HarborApplication.java'],
  ['harborapplication', 'harbor/HarborApplication.java'],
  ['HA', 'harbor/HarborApplication.java'],
  ['HARL', 'harbor/HarborApplicationRunListener.java'],
  ['CDE', 'config/ConfigDataEnvironment.java'],
  ['cdepp', 'config/ConfigDataEnvironmentPostProcessor.java'],
  ['jsonparser', 'json/JsonParser.java'],
  ['jsonparsertest', 'json/JsonParserTests.java'],
  ['JPT', 'json/JsonParserTests.java'],
  ['dsb', 'jdbc/DataSourceBuilder.java'],
  ['jdbc build.gradle', 'jdbc/build.gradle'],
  ['build.gradle jdbc', 'jdbc/build.gradle'],
  ['app/build', 'app/build.gradle'],
  ['build', 'build.gradle'],
  ['readme', 'README.md'],
  ['web readme', 'web/README.md'],
  ['codeed', 'editor/code-editor.ts'],
  ['ce', 'editor/code-editor.ts'],
  ['web/code-editor.ts', 'editor/code-editor.ts'],
  ['panes/index', 'panes/index.ts'],
  ['tabstrip', 'src/tab_strip.py'],
  ['application.yml', 'resources/application.yml'],
  ['applicationcontext', 'harbor/ApplicationContextFactory.java'],
])('"%s" finds %s first', (typed, path) => expect(first(typed)).toBe(path));
