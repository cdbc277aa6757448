// The rail and the sections. A tab is { key, title, icon, intro, draw(space), drawnWhenShown }, and `draw` gives its
// content or a promise of it. Besides what main.js puts into `space`, it finds there `redraw()` and `isShown()`, for that
// tab alone, and `openCard(key, name)`, which leads to a card of another tab.

import { el } from "@tavro/ui/dom.js";
import { icon } from "@tavro/ui/icons.js";
import { focusOn } from "@tavro/ui/redraw.js";

import { muted } from "./elements.js";
import { currentPlace, enterPlace } from "./place.js";
import { Region } from "./region.js";
import { activityTab } from "./tabs/activity.js";
import { agentsTab } from "./tabs/agents.js";
import { connectorsTab } from "./tabs/connectors.js";
import { feedbackTab } from "./tabs/feedback.js";
import { moveTab } from "./tabs/move.js";
import { overviewTab } from "./tabs/overview.js";
import { peopleTab } from "./tabs/people.js";
import { policiesTab } from "./tabs/policies.js";
import { serversTab } from "./tabs/servers.js";
import { teamsTab } from "./tabs/teams.js";
import { countWaiting } from "./tabs/waiting.js";
import { writebackTab } from "./tabs/writeback.js";

const GROUPS = [
    ["Workspace", [overviewTab, teamsTab, policiesTab, agentsTab, connectorsTab, serversTab, writebackTab]],
    ["Settings", [peopleTab, feedbackTab, activityTab, moveTab]],
];

function createSection(tab, region) {
    const titleId = `title-${tab.key}`;
    return el("section", { "id": `tab-${tab.key}`, "aria-labelledby": titleId, "tabindex": -1 },
        el("div", { class: "page-head" }, el("h2", { id: titleId, text: tab.title }), tab.intro && muted(tab.intro)),
        region.element);
}

export class Tabs {
    #pages = [];
    #current;
    #space = null;

    constructor(rail, sections) {
        for (const [heading, tabs] of GROUPS)
            rail.append(el("p", { class: "rail-group", text: heading }), ...tabs.map((tab) => this.#add(tab).button));
        sections.append(...this.#pages.map((page) => page.section));
        this.show(currentPlace().tab);
    }

    get current() {
        return this.#current;
    }

    #add(tab) {
        const click = () => {
            this.#enter(tab.key);
            this.#space?.api.track("console_open_page");
        };
        const button = el("button", { type: "button", on: { click } }, icon(tab.icon), tab.title);
        const region = new Region();
        this.#pages.push({ tab, button, region, section: createSection(tab, region) });
        return this.#pages.at(-1);
    }

    // As `show`, and "Back" leads to where the person was.
    #enter(key) {
        this.show(key);
        if (this.#space) enterPlace(this.#space.name, key);
    }

    async #openCard(key, name) {
        const page = this.#pages.find(({ tab }) => tab.key === key);
        this.#enter(key);
        await this.#draw(page);
        const card = [...page.region.element.querySelectorAll(".card")].find((other) => other.dataset.name === name);
        if (!card) return;
        card.open = true;
        // The page may have shown the card before, and whoever works in it by now goes on there.
        if (card.contains(document.activeElement)) return;
        focusOn(card);
        card.scrollIntoView();
    }

    // Shows beside the tab's name how much waits there for the person.
    #mark({ tab, button }) {
        const count = countWaiting(this.#space.overview, tab.key);
        if (count > 0) {
            button.dataset.waiting = count;
            button.title = `${count} waiting for you`;
        } else {
            delete button.dataset.waiting;
            button.removeAttribute("title");
        }
    }

    #draw(page) {
        const own = {
            redraw: () => this.#draw(page),
            isShown: () => page.tab.key === this.#current,
            openCard: (key, name) => this.#openCard(key, name),
        };
        return page.region.draw(() => page.tab.draw({ ...this.#space, ...own }));
    }

    show(wanted) {
        const key = this.#pages.some(({ tab }) => tab.key === wanted) ? wanted : overviewTab.key;
        this.#current = key;
        for (const page of this.#pages) {
            const isCurrent = page.tab.key === key;
            page.section.hidden = !isCurrent;
            page.button.setAttribute("aria-current", isCurrent && "page");
            if (isCurrent && page.tab.drawnWhenShown && this.#space) this.#draw(page);
        }
        window.scrollTo(0, 0);
    }

    // Resolves when the tab in view is drawn.
    async draw(space) {
        if (space.name !== this.#space?.name) this.#pages.forEach((page) => page.region.clear());
        this.#space = space;
        enterPlace(space.name, this.#current);
        this.#pages.forEach((page) => this.#mark(page));
        const current = this.#pages.find((page) => page.tab.key === this.#current);
        for (const page of this.#pages) if (page !== current && !page.tab.drawnWhenShown) this.#draw(page);
        await this.#draw(current);
    }
}
