// The privacy policy, and the frame that it shares with the terms of service.

// A text stands alone; a list of texts shows as points.
const PRIVACY_SECTIONS = [
    ["1. Information We Collect", [
        "Information you provide: your e-mail address, your nickname and the avatar you choose.",
        "Collected automatically: usage statistics and information about your device, such as its system and the program's version.",
        "Processed on your device: speech recognition, voice separation and speech synthesis run locally and upload no audio.",
        "Voice samples serve only the project they belong to.",
        "For translation, the text of your subtitles is sent to our service, never your video.",
        "Sign-in tokens are exchanged with our service to keep you signed in.",
    ]],
    ["2. Services of Other Providers", [
        "Model files are distributed through an object-storage service.",
        "Subtitle text is translated by a translation service.",
    ]],
    ["3. Data Retention", [
        "Account data is deleted within 30 days after the account is deleted.",
        "Usage statistics and crash logs are deleted within 90 days of collection.",
        "Sign-in tokens expire by themselves.",
        "Deleted projects are kept for 30 days.",
        "A replaced avatar is deleted at once.",
    ]],
    ["4. Your Rights", "You may see, correct, delete and take with you the data that we keep about you."],
    ["5. Data Security", "Data travels encrypted, access to it is controlled, and we audit our systems regularly."],
    ["6. Contact Us", "Questions about privacy are answered through the website and the help center."],
];

function renderPrivacy() {
    renderLegalPage("Privacy Policy", PRIVACY_SECTIONS);
}

function renderLegalPage(title, sections) {
    const words = (content) =>
        Array.isArray(content) ? html`<ul>${content.map((text) => html`<li>${t(text)}</li>`)}</ul>` : html`<p>${t(content)}</p>`;
    showPage(html`
        <div class="page legal-page">
            ${settingsBackLink()}
            <article class="card selectable">
                <h2 class="page-title">${t(title)}</h2>
                <p class="text-muted">${t("Effective Date: January 1, 2026")}</p>
                ${sections.map(([heading, content]) => html`<section><h3>${t(heading)}</h3>${words(content)}</section>`)}
            </article>
        </div>`);
}
