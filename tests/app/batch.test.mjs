// Many films over night, by clicks.
import assert from "node:assert/strict";
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from "node:fs";
import test from "node:test";

import { makeHomeForDubs, startService } from "./films.mjs";
import { openLumastra } from "./lumastra.mjs";

test("The queue dubs one film after another, also when the program dies in between", async (t) => {
    const { address } = await startService(t);
    const home = makeHomeForDubs();
    const chinese = `${"影".repeat(80)}.mp4`;
    mkdirSync(`${home}/more`);
    copyFileSync(`${home}/talk.mp4`, `${home}/more/talk.mp4`);
    copyFileSync(`${home}/talk.mp4`, `${home}/${chinese}`);
    writeFileSync(`${home}/damaged.mp4`, "no film");
    const open = () => openLumastra(t, { home, env: { LUMASTRA_BACKEND_URL: address } });
    let app = await open();
    await app.invoke("login", { email: "ann@example.org", password: "Secret12" });
    await app.run("await api.restoreToken()");

    await app.click("[data-view=batch]");
    await app.waitForText("Batch Queue Empty");
    const files = ["damaged.mp4", "talk.mp4", "more/talk.mp4", chinese, "talk.mp4"].map((name) => `${home}/${name}`);
    await app.run("showBatchConfiguration(arguments[0])", files); // the system's own dialog is out of reach
    await app.click("[form=batchConfiguration]");
    await app.click("[data-action=queue-start]");
    await app.waitFor(".project-card:nth-child(2)[data-status=running] .progress-bar");
    await app.click(".project-card:nth-child(5) [data-action=queue-remove]");
    await app.click(".modal [data-action=confirm]");
    await app.waitUntil("return document.querySelectorAll('.project-card').length === 4");

    app.kill();
    await app.close();
    app = await open();
    await app.click("[data-view=batch]");
    await app.click("[data-action=queue-start]");
    for (const place of [2, 3, 4]) await app.waitFor(`.project-card:nth-child(${place})[data-status=completed]`);
    await app.waitForText("Queue completed: 3 Completed, 1 Failed", "#toast-container");
    await app.waitFor(".project-card:nth-child(1)[data-status=failed] .text-error");

    const { items } = await app.invoke("batch_get_queue");
    assert.deepEqual(items.map(({ project_name: name }) => name), ["damaged", "talk", "talk (2)", chinese.slice(0, -4)]);
    for (const { project_id: projectId } of items.slice(1)) {
        const { project_dir: folder } = await app.invoke("get_project", { projectId });
        assert(existsSync(`${folder}/video/target.mp4`), folder);
    }
});
