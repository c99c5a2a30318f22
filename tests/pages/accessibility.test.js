const assert = require("node:assert/strict");
const { test } = require("node:test");
const { openPages } = require("./pages.js");

const UNTIL_SETTLED = 150;

test("What appears in a live region is announced once, without its buttons", async () => {
    const page = await openPages();
    page.run("toast")("Disk full", "error");
    await page.settle(UNTIL_SETTLED);
    page.document.getElementById("app").insertAdjacentHTML("beforeend", `<p role="status">Ready</p><p role="alert"></p>`);
    await page.settle(UNTIL_SETTLED);
    page.document.querySelector("#app > [role=status]").textContent = "Working";
    page.document.querySelector("#app > [role=alert]").textContent = "Too long";
    await page.settle(UNTIL_SETTLED);
    assert.deepEqual(page.announced, ["Disk full", "Working", "Too long"]);
});

test("The focus goes on from an element that goes away", async () => {
    const page = await openPages();
    const cases = [
        // where it is, what goes away, where it is then
        ["next", "#next", "last"],
        ["last", "#last", "next"],
        ["x", "#x", "one"], // the card that held the button
        ["x", "#one", "two"], // no button of another card
        ["next", "#one", "next"],
        ["next", "#next", "mark", "data-next-focus"],
    ];
    for (const [start, gone, end, mark = ""] of cases) {
        page.document.getElementById("app").innerHTML = `
            <button id="mark" ${mark}></button>
            <article id="one" tabindex="0"><button id="x"></button></article>
            <article id="two" tabindex="0"><button></button></article>
            <button id="next"></button><button id="last"></button>`;
        page.document.getElementById(start).focus();
        page.document.querySelector(gone).remove();
        await page.settle(UNTIL_SETTLED);
        assert.equal(page.document.activeElement.id, end, `${start} without ${gone}`);
    }
});

test("A dialog says its text, and a form leads to what is missing", async () => {
    const page = await openPages({ path: "/quick", answers: { list_projects: () => ({ projects: [] }) } });
    page.window.Element.prototype.scrollIntoView = () => {}; // jsdom has none
    page.run("deleteProject")({ id: "p1", name: "Holidays" });
    const texts = page.document.querySelector("[role=dialog]").getAttribute("aria-describedby").split(" ");
    assert.match(texts.map((id) => page.text(`#${id}`)).join(" "), /Holidays.* cannot be undone/);
    page.click("[data-modal-close]");
    page.click("[data-action=new]");
    await page.settle(200);
    page.document.getElementById("projectName").value = "Holidays";
    page.click("#createProjectBtn");
    await page.settle();
    assert.equal(page.document.activeElement.dataset.action, "browse");
    assert.equal(page.text(`#${page.document.activeElement.getAttribute("aria-describedby")}`), "Please fill in the video file path");
});
