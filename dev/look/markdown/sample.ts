/** Everything that a message can hold. */
export const sample = `# Duplicate invoices in the nightly run

The export job **starts twice** when a lease runs out: see \`renewLease\` in [lease.ts](/home/mara/code/harbor-api/src/lease.ts#L42) and the [guide](https://example.com/leases).

1. The first worker loses its lease.

2. The second one begins with the same batch.
   - Both write to *invoices*.
   - Neither sees the other.

\`\`\`ts
export async function renewLease(id: string, ttl = 30_000): Promise<Lease> {
  // Only the holder may renew it.
  const { rows } = await pool.query<Lease>(sql\`update leases set until = now() + \${ttl} where id = \${id}\`);
  if (rows.length === 0) throw new LeaseLost(id);
  return rows[0]!;
}
\`\`\`

> The database is right: there is no unique index.

| Run | Invoices | Doubled |
| --- | ---: | :---: |
| Monday | 1204 | 3 |
| Tuesday | 998 | 0 |

- [x] Write a failing test
- [ ] Add the index

**结论：**加上唯一索引。 The chance of it is \\(p = 1 - e^{-\\lambda t}\\), so

$$
\\lambda = \\frac{n}{t}
$$

![The lease over time](https://example.com/lease.png)

---

`;

export const diagram = `\`\`\`mermaid
flowchart LR
  A[Worker 1] -->|lease| B{Batch}
  C[Worker 2] --> B
\`\`\`

`;
