#!/usr/bin/env python3
"""Writes the small model that the tests run on, in the three formats of the real one, and what is expected of it.

The output is committed, so neither the build nor the tests need this script or its tools. To run it again:

    apt-get install sentencepiece python3-numpy
    npm install --prefix "$TOOLS" @huggingface/tokenizers@0.2
    tests/data/small_model/generate.py "$TOOLS"

where $TOOLS is any folder outside the repository. The expected ids come from that npm package and the expected vectors
from the forward pass below: neither shares code with the server.
"""
import base64, json, math, pathlib, struct, subprocess, sys, tempfile

import numpy as np

HERE = pathlib.Path(__file__).parent
HIDDEN, LAYERS, HEADS, INTERMEDIATE, POSITIONS = 32, 2, 4, 48, 136

CORPUS = """\
Good morning, the invoice for March was paid late and the customer asked for a refund.
The delivery is delayed because the warehouse in the north has no trucks until Friday.
We agreed to lower the price by 15% if they sign the contract before the end of 2024.
Please call me back on 0612 345 789 (after lunch): the quarterly budget is still open!
The quick brown fox jumps over the lazy dog, and Zoë's team owns the next release?
Bonjour, la facture de mars a été payée en retard et le client demande un remboursement.
La livraison est retardée parce que l'entrepôt du nord n'a pas de camion avant vendredi.
Nous avons accepté de baisser le prix s'ils signent le contrat avant la fin de l'année.
Où est la sœur du garçon qui a reçu ce très beau cadeau à Noël ? Elle est déjà là.
"""

# The npm package imitates the character map with NFKC and breaks exact ties in its own way, so joiners and runs of one
# letter are left out.
TEXTS = [
    "",
    "Good morning",
    "The customer asked for a refund of the invoice.",
    "Où est passée la facture de Zoë ?",
    "  blanks,\ttabs\nand\u00a0other\u3000spaces  ",
    "\ufb01nal \uff30rice \u2460 e\u0301te\u0301",
    "the 日本語 price 😀😀 x😀",
    "a<mask>b </s> the<s>end <pad><unk> <s",
    " ".join(CORPUS.split()),
]


def fields(message):
    """The fields of a Protocol Buffers message, as (number, value)."""
    at = 0

    def varint():
        nonlocal at
        value = shift = 0
        while True:
            byte = message[at]
            at += 1
            value |= (byte & 0x7F) << shift
            shift += 7
            if byte < 0x80:
                return value

    while at < len(message):
        key = varint()
        if key & 7 == 0:
            yield key >> 3, varint()
        else:
            size = varint() if key & 7 == 2 else 4
            at += size
            yield key >> 3, message[at - size : at]


def train_tokenizer():
    with tempfile.TemporaryDirectory() as scratch:
        (pathlib.Path(scratch) / "corpus").write_text(CORPUS)
        subprocess.run(
            "spm_train --input=corpus --model_prefix=small --vocab_size=200 --hard_vocab_limit=false "
            "--character_coverage=1 --bos_id=0 --pad_id=1 --eos_id=2 --unk_id=3 --num_threads=1".split(),
            cwd=scratch, check=True, capture_output=True)
        model = list(fields((pathlib.Path(scratch) / "small.model").read_bytes()))
    pieces = [dict(fields(value)) for number, value in model if number == 1]
    vocabulary = [[piece[1].decode(), struct.unpack("<f", piece[2])[0]] for piece in pieces] + [["<mask>", 0.0]]
    character_map = dict(fields(dict(model)[3]))[2]

    def special(name):
        return {"SpecialToken": {"id": name, "type_id": 0}}

    metaspace = {"type": "Metaspace", "replacement": "▁", "add_prefix_space": True}
    return {
        "version": "1.0",
        "truncation": {"max_length": 16, "strategy": "LongestFirst", "stride": 0},
        "padding": {"strategy": "BatchLongest", "direction": "Right", "pad_id": 1, "pad_token": "<pad>"},
        "added_tokens": [
            {"id": id, "special": True, "content": vocabulary[id][0], "single_word": False,
             "lstrip": id > 3, "rstrip": False, "normalized": False}
            for id in (0, 1, 2, 3, len(vocabulary) - 1)],
        "normalizer": {"type": "Precompiled", "precompiled_charsmap": base64.b64encode(character_map).decode()},
        "pre_tokenizer": {"type": "Sequence", "pretokenizers": [{"type": "WhitespaceSplit"}, metaspace]},
        "post_processor": {
            "type": "TemplateProcessing",
            "single": [special("<s>"), {"Sequence": {"id": "A", "type_id": 0}}, special("</s>")],
            "special_tokens": {name: {"id": name, "ids": [id], "tokens": [name]} for name, id in (("<s>", 0), ("</s>", 2))},
        },
        "decoder": metaspace,
        "model": {"type": "Unigram", "unk_id": 3, "vocab": vocabulary},
    }


def random_weights(vocabulary_size):
    """Large enough that a wrong position, head or bias shows in the result."""
    random = np.random.default_rng(17)
    tensors = {"embeddings.position_ids": np.arange(POSITIONS, dtype="<i8").reshape(1, POSITIONS)}

    def add(name, shape, spread, mean=0):
        tensors[name] = random.normal(mean, spread, shape).astype("<f4")

    def dense(name, outputs, inputs):
        add(name + ".weight", (outputs, inputs), 1 / math.sqrt(inputs))
        add(name + ".bias", (outputs,), 0.1)

    def norm(name):
        add(name + ".weight", (HIDDEN,), 0.2, mean=1)
        add(name + ".bias", (HIDDEN,), 0.1)

    add("embeddings.word_embeddings.weight", (vocabulary_size, HIDDEN), 1)
    add("embeddings.position_embeddings.weight", (POSITIONS, HIDDEN), 0.5)
    add("embeddings.token_type_embeddings.weight", (2, HIDDEN), 0.1)
    norm("embeddings.LayerNorm")
    for layer in (f"encoder.layer.{n}." for n in range(LAYERS)):
        for name in ("self.query", "self.key", "self.value", "output.dense"):
            dense(layer + "attention." + name, HIDDEN, HIDDEN)
        norm(layer + "attention.output.LayerNorm")
        dense(layer + "intermediate.dense", INTERMEDIATE, HIDDEN)
        dense(layer + "output.dense", HIDDEN, INTERMEDIATE)
        norm(layer + "output.LayerNorm")
    dense("pooler.dense", HIDDEN, HIDDEN)
    return tensors


def safetensors(tensors):
    header, data = {"__metadata__": {"format": "pt"}}, b""
    for name, tensor in tensors.items():
        header[name] = {"dtype": "I64" if tensor.dtype.kind == "i" else "F32", "shape": tensor.shape,
                        "data_offsets": [len(data), len(data) + tensor.nbytes]}
        data += tensor.tobytes()
    text = json.dumps(header, separators=(",", ":")).encode()
    text += b" " * (-len(text) % 8)
    return struct.pack("<Q", len(text)) + text + data


def expected_ids(tools):
    script = """
        import { Tokenizer } from "@huggingface/tokenizers";
        import { readFileSync } from "node:fs";
        const tokenizer = new Tokenizer(JSON.parse(readFileSync(process.argv[1])), {});
        console.log(JSON.stringify(JSON.parse(readFileSync(0)).map((text) => tokenizer.encode(text).ids)));"""
    command = ["node", "--input-type=module", "-e", script, str((HERE / "tokenizer.json").resolve())]
    run = subprocess.run(command, cwd=tools, input=json.dumps(TEXTS), text=True, check=True, stdout=subprocess.PIPE)
    return [ids[:-1][:127] + ids[-1:] for ids in json.loads(run.stdout)]


def expected_vector(tensors, ids):
    w = {name: tensor.astype(np.float64) for name, tensor in tensors.items()}

    def dense(name, x):
        return x @ w[name + ".weight"].T + w[name + ".bias"]

    def norm(name, x):
        x = (x - x.mean(-1, keepdims=True)) / np.sqrt(x.var(-1, keepdims=True) + 1e-12)
        return x * w[name + ".weight"] + w[name + ".bias"]

    x = w["embeddings.word_embeddings.weight"][ids] + w["embeddings.position_embeddings.weight"][: len(ids)]
    x = norm("embeddings.LayerNorm", x + w["embeddings.token_type_embeddings.weight"][0])
    for layer in (f"encoder.layer.{n}." for n in range(LAYERS)):
        q, k, v = (dense(layer + "attention.self." + name, x).reshape(len(ids), HEADS, -1)
                   for name in ("query", "key", "value"))
        attention = np.exp(np.einsum("ihd,jhd->hij", q, k) / math.sqrt(HIDDEN // HEADS))
        context = np.einsum("hij,jhd->ihd", attention / attention.sum(-1, keepdims=True), v).reshape(len(ids), HIDDEN)
        x = norm(layer + "attention.output.LayerNorm", x + dense(layer + "attention.output.dense", context))
        inner = dense(layer + "intermediate.dense", x)
        inner = inner * (1 + np.vectorize(math.erf)(inner / math.sqrt(2))) / 2
        x = norm(layer + "output.LayerNorm", x + dense(layer + "output.dense", inner))
    mean = x.mean(0)
    return [round(value, 8) for value in mean / np.linalg.norm(mean)]


def main(tools):
    tokenizer = train_tokenizer()
    # The real model's embedding table is larger than its vocabulary too.
    vocabulary_size = len(tokenizer["model"]["vocab"]) + 5
    tensors = random_weights(vocabulary_size)
    config = {
        "architectures": ["BertModel"], "model_type": "bert", "hidden_act": "gelu", "hidden_size": HIDDEN,
        "num_hidden_layers": LAYERS, "num_attention_heads": HEADS, "intermediate_size": INTERMEDIATE,
        "layer_norm_eps": 1e-12, "max_position_embeddings": POSITIONS, "type_vocab_size": 2, "pad_token_id": 0,
        "vocab_size": vocabulary_size, "position_embedding_type": "absolute",
    }
    (HERE / "config.json").write_text(json.dumps(config, indent=2) + "\n")
    (HERE / "tokenizer.json").write_text(json.dumps(tokenizer, ensure_ascii=False) + "\n")
    (HERE / "model.safetensors").write_bytes(safetensors(tensors))
    cases = [{"text": text, "ids": ids, "vector": expected_vector(tensors, ids)}
             for text, ids in zip(TEXTS, expected_ids(tools))]
    (HERE / "expected.json").write_text("[\n" + ",\n".join(json.dumps(case) for case in cases) + "\n]\n")


if __name__ == "__main__":
    main(sys.argv[1])
