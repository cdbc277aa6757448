// The generated model for search by meaning. Its weights are random: it knows no meaning, but a text is closest to
// itself, with the score 1.

import { createHash } from "node:crypto";
import fs from "node:fs";

import { sourceFile } from "./paths.mjs";

// Lets the peer serve the model's files. Gives the environment in which a server installs the extension from there.
export function serveSmallModel(peer) {
    const files = ["config.json", "tokenizer.json", "model.safetensors"].map((name) => {
        const body = fs.readFileSync(sourceFile("tests/data/small_model", name));
        peer.on(`/${name}`, { body });
        const sha256 = createHash("sha256").update(body).digest("hex");
        return { name, url: peer.url(`/${name}`), sha256, bytes: body.length };
    });
    return {
        TAVRO_ALLOW_LOCAL: "1",
        TAVRO_EXT_TEST_REGISTRY: JSON.stringify([{ id: "semantic_search", name: "Small model", files }]),
    };
}
