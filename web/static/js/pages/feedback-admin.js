// All feedback that is kept on this machine, with counts and filters.

const FEEDBACK_PAGE_SIZE = 20;
const FEEDBACK_KEPT = 1000; // the program's list is no longer
const FEEDBACK_SEARCH_DELAY_MS = 300;
const FEEDBACK_CHOICES = {
    // filter: [label, [value, words in the filter]...]
    type: [
        "Type",
        ["bug", "Bug Report"],
        ["feedback", "Feedback & Suggestions"],
        ["feature", "Feature Request"],
        ["question", "Question"],
        ["other", "Other"],
    ],
    status: ["Status", ["pending", "Pending"], ["processing", "Processing"], ["resolved", "Resolved"], ["closed", "Closed"]],
    priority: ["Priority", ["low", "Low"], ["medium", "Medium"], ["high", "High"], ["critical", "Critical"]],
};
const FEEDBACK_TYPES = {
    bug: ["bug", "Bug"],
    feature: ["sparkle", "Feature"],
    feedback: ["lightbulb", "Feedback & Suggestions"],
    question: ["question", "Question"],
};
const feedbackList = { page: 1, timer: 0 };

async function renderFeedbackAdmin() {
    const counts = [["total", "Total Feedbacks"], ["pending", "Pending"], ["processing", "Processing"], ["resolved", "Resolved"]].map(
        ([name, label]) => html`<div class="card feedback-count"><strong data-count="${name}">-</strong>${t(label)}</div>`,
    );
    const filters = Object.entries(FEEDBACK_CHOICES).map(([name, [label, ...choices]]) => {
        const options = optionList(translated([["", "All"], ...choices]));
        return html`
            <label>${t(label)}:
                <select class="form-input" name="${name}" data-action="filter">${options}</select>
            </label>`;
    });
    const { root } = showPage(
        html`
            <div class="page" id="feedbackAdmin">
                <div class="page-header">
                    <h2 class="page-title">${t("Feedback Management")}</h2>
                    <button type="button" class="btn btn-secondary" data-action="refresh">${ICONS.refresh}${t("Refresh")}</button>
                </div>
                <div class="feedback-counts">${counts}</div>
                <div class="feedback-filters">
                    ${filters}
                    <input class="form-input" type="search" id="searchInput" placeholder="${t("Search titles...")}"
                        aria-label="${t("Search titles...")}">
                </div>
                <div id="feedbackList"></div>
                <div class="pager" id="feedbackPages"></div>
            </div>`,
        {
            actions: {
                refresh: refreshFeedbackList,
                filter: () => goToFeedbackPage(1),
                page: ({ dataset }) => goToFeedbackPage(Number(dataset.page)),
                details: ({ dataset }) => openFeedbackDetail(dataset.id),
            },
        },
    );
    root.querySelector("#searchInput").addEventListener("input", handleFeedbackSearch);
    await refreshFeedbackList();
}

async function refreshFeedbackList() {
    await Promise.all([loadFeedbackStats(), loadFeedbackList()]);
}

function goToFeedbackPage(page) {
    feedbackList.page = page;
    return loadFeedbackList();
}

function handleFeedbackSearch() {
    clearTimeout(feedbackList.timer);
    feedbackList.timer = setTimeout(() => goToFeedbackPage(1), FEEDBACK_SEARCH_DELAY_MS);
}

async function loadFeedbackStats() {
    try {
        const { total, by_status: states } = (await api.get("/feedback/stats")).data;
        const { pending = 0, processing = 0, resolved = 0, closed = 0 } = states;
        const counts = { total, pending, processing, resolved: resolved + closed };
        for (const element of document.querySelectorAll(".feedback-count [data-count]")) {
            element.textContent = counts[element.dataset.count];
        }
    } catch (error) {
        showError(displayError(error, t("Load failed")), "system", { error });
    }
}

async function loadFeedbackList() {
    const list = document.getElementById("feedbackList");
    if (!list) return; // the search's timer may outlive the page
    list.textContent = t("Loading...");
    try {
        const { records, page, count } = await findFeedbacks();
        if (!list.isConnected) return;
        feedbackList.records = records;
        fill(list, records.length > 0 ? records.map(feedbackRow) : html`<div class="empty-state">${ICONS.mailbox}<p>${t("No feedback yet")}</p></div>`);
        fill(document.getElementById("feedbackPages"), feedbackPages(page, count));
    } catch (error) {
        showError(displayError(error, t("Load failed")), "system", { error });
        fill(list, html`<div class="empty-state">${ICONS.warningLg}<p>${t("Load failed")}</p></div>`);
    }
}

// The program filters and pages; titles are searched here, in the whole list.
async function findFeedbacks() {
    const search = document.getElementById("searchInput").value.trim().toLowerCase();
    const { page } = feedbackList;
    const query = new URLSearchParams({
        page: search ? 1 : page,
        limit: search ? FEEDBACK_KEPT : FEEDBACK_PAGE_SIZE,
        sort: "created_at",
        order: "desc",
    });
    for (const { name, value } of document.querySelectorAll("#feedbackAdmin select")) if (value) query.set(name, value);
    const { data, pagination } = await api.get(`/feedback/list?${query}`);
    if (!search) return { records: data, page, count: pagination.total_pages };
    const found = data.filter(({ title }) => String(title ?? "").toLowerCase().includes(search));
    const begin = (page - 1) * FEEDBACK_PAGE_SIZE;
    return { records: found.slice(begin, begin + FEEDBACK_PAGE_SIZE), page, count: Math.ceil(found.length / FEEDBACK_PAGE_SIZE) };
}

function feedbackTypeOf(type) {
    return FEEDBACK_TYPES[type] ?? ["chat", "Other"];
}

function feedbackWords(filter, value) {
    return t(FEEDBACK_CHOICES[filter].find((choice) => choice[0] === value)?.[1] ?? value ?? "");
}

function feedbackRow({ id, type, title, status, priority, created_at: created, email }) {
    const [picture, label] = feedbackTypeOf(type);
    const badge = (filter, value) => html`<span class="tag feedback-${filter}--${value}">${feedbackWords(filter, value)}</span>`;
    return html`
        <button type="button" class="feedback-row" data-action="details" data-id="${id}">
            ${ICONS[picture]}
            <span class="feedback-row__text">
                <strong class="truncate">${title}</strong>
                <small class="text-muted">${[t(label), feedbackAge(created), email].filter(Boolean).join(" · ")}</small>
            </span>
            ${badge("status", status)}${badge("priority", priority)}
        </button>`;
}

function feedbackAge(created) {
    const time = new Date(created);
    const minutes = Math.floor((Date.now() - time) / 60000);
    if (Number.isNaN(minutes)) return "";
    const ago = new Intl.RelativeTimeFormat(I18N.getLang());
    if (minutes < 60) return ago.format(-minutes, "minute");
    if (minutes < 24 * 60) return ago.format(-Math.floor(minutes / 60), "hour");
    if (minutes < 7 * 24 * 60) return ago.format(-Math.floor(minutes / 60 / 24), "day");
    return time.toLocaleDateString(I18N.getLang());
}

// 1 ... 4 5 [6] 7 8 ... 12
function feedbackPages(page, count) {
    if (count <= 1) return "";
    const button = (target, label, attributes = "") => html`
        <button type="button" class="btn btn-sm ${target === page ? "btn-primary" : "btn-secondary"}" data-action="page"
            data-page="${target}" ${attributes}>${label}</button>`;
    const numbers = Array.from({ length: count }, (_, index) => index + 1).map((number) => {
        const distance = Math.abs(number - page);
        if (number === 1 || number === count || distance <= 2) return button(number, number, number === page ? html`aria-current="page"` : "");
        return distance === 3 ? html`<span>...</span>` : "";
    });
    const step = (target, label, isLast) => html`
        <button type="button" class="btn btn-secondary btn-sm" data-action="page" data-page="${target}" ${isLast ? "disabled" : ""}>${t(label)}</button>`;
    return html`${step(page - 1, "Previous", page <= 1)}${numbers}${step(page + 1, "Next", page >= count)}`;
}

function openFeedbackDetail(id) {
    const record = feedbackList.records.find((each) => each.id === id);
    const rows = [
        ["ID", record.id],
        ["Title", record.title],
        ["Type", t(feedbackTypeOf(record.type)[1])],
        ["Status", feedbackWords("status", record.status)],
        ["Priority", feedbackWords("priority", record.priority)],
        ["Time", errorTime(record.created_at)],
        ["Email", record.email],
    ].map(([label, value]) => html`<dt>${t(label)}</dt><dd>${value || "-"}</dd>`);
    createModal({
        title: t("View feedback details"),
        body: html`<dl class="error-report-dialog__facts selectable">${rows}</dl>`,
        footer: html`<button type="button" class="btn btn-primary" data-modal-close>${t("Close")}</button>`,
    });
}
