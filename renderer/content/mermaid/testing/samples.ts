/** For tests: diagrams as agents write them, and such that are broken or mean harm. */

/** All of these can be drawn whole. */
export const drawn: Record<string, string> = {
  reconnect: `flowchart LR
  R([Reconnect]) --> T{Token?}
  T -->|kept| P
  T -.->|lost| S
  subgraph resume.ts
    P[Probe]
    S[Start over]
  end
  P ==> C[(Chunks)]
  S --> C`,
  tight: 'graph TD;A-->B;B-->C;A-->C;C-->D;A-->D',
  everyArrow: `flowchart LR
  A --> B
  A --- C
  A -.-> D
  A -.- E
  A ==> F
  A === G
  A <--> H
  A --o I
  A --x J
  A o--o K
  A x-.-x L`,
  arrowTexts: `flowchart TD
  A -- no-go --> B
  A -->|"yes | no"| C
  B -. see v1.2 .-> D
  C == at once ==> D
  C -- plain --- E
  B--short-->E`,
  everyShape: `flowchart LR
  a[rect] --> b(round) --> c([stadium]) --> d[[subroutine]]
  e[(cylinder)] --> f((circle)) --> g{decision} --> h{{hexagon}}
  i>flag] --> j[/input/] --> k[\\output\\] --> l(((double)))`,
  styled: `flowchart TD
  classDef hot fill:#f96,stroke:#333;
  A:::hot --> B["Quoted [label]"]:::hot
  style B fill:#bbf
  linkStyle 0 stroke:red
  click A "javascript:alert(1)"
  class B hot`,
  build: `flowchart TD
    Start([Push to main]) --> Lint[Lint and type check]
    Start --> Unit[Unit tests]
    Lint --> Build{Both green?}
    Unit --> Build
    Build -->|Yes| Package[Build the package]
    Build -->|No| Notify[Tell whoever pushed]
    Package --> Stage[Deploy to staging]
    Stage --> Smoke{Smoke test}
    Smoke -->|passes| Live[(Production)]
    Smoke -->|fails| Back[Roll back]
    Back --> Notify`,
  groups: `flowchart LR
  subgraph client [Browser]
    page[Page] --> worker[Service worker]
  end
  subgraph server
    api[API] --> db[(Database)]
    api --> cache[(Cache)]
  end
  client -->|HTTPS| server
  server --> log[Log]`,
  upwards: 'flowchart BT\n  leaf1 --> branch\n  leaf2 --> branch\n  branch --> trunk\n  leaf1 --> trunk',
  leftwards: 'flowchart RL\n  result --> step --> input\n  result -->|directly| input',
  circle: 'graph TD\n  Plan --> Do --> Check --> Act --> Plan\n  Do --> Do',
  bothWays: 'graph LR\n  A -->|asks| B\n  B -->|answers| A',
  many: 'graph TD\n  A & B & C --> D & E',
  longLabels: `flowchart LR
  client[The client, which may have lost its connection] -->|sends what it still has, in chunks| server[The server<br/>keeps whole chunks]
  server -->|says how many it has| client`,
  chinese:
    'flowchart TD\n  开始[开始处理请求] --> 检查{请求是否有效？}\n  检查 -->|是| 完成[返回结果]\n  检查 -->|否| 错误[返回错误信息]',
  arabic: 'flowchart LR\n  A[طلب] -->|إرسال| B[خادم] --> C[قاعدة البيانات]',
  accents: 'flowchart TD\n  Prüfung --> Übergabe\n  Prüfung -->|zu spät| Ende[Ende]',
  comments:
    '%%{init: {"theme": "dark"}}%%\nflowchart TD\n  %% first the way in\n  A["100 %% sure"] --> B %% and out\n  B --> C[Don\'t stop]',
  wide: `graph TD\n${Array.from({ length: 14 }, (_, at) => `  root --> n${at}[Number ${at}]`).join('\n')}`,
  deep: `graph LR\n  ${Array.from({ length: 18 }, (_, at) => `s${at}`).join(' --> ')}`,
  upload: `sequenceDiagram
  autonumber
  actor Mara
  participant Client
  participant Server
  Mara->>Client: picks a file
  Client->>Server: probe(token)
  Server-->>Client: offset 1.8 GB
  loop until the end
    Client->>Server: chunk
    Client-xServer: chunk
  end
  Note over Client,Server: A half chunk is never kept`,
  cases: `sequenceDiagram
  participant web-app as Web app
  participant auth as Auth service
  web-app->>+auth: POST /login
  alt the password is right
    auth->>auth: make a token that lasts an hour
    auth-->>web-app: 200 and the token
  else it is wrong
    auth-->>web-app: 401
  else too many tries
    auth--)web-app: 429
  end
  deactivate auth
  opt remembers the person
    loop every 30 minutes
      web-app->>auth: refresh
    end
  end`,
  dashes:
    'sequenceDiagram\n  client-one->>my-xbox: hello\n  my-xbox-->>client-one: hi\n  Alice Smith->>client-one: who is there?',
  longMessages: `sequenceDiagram
  A->>B: GET /v1/threads/4711/turns?after=120&limit=50
  B->>C: select the turns that came later than the given one
  C-->>A: fifty turns, the newest first
  C->>C: forget what nobody asked for in the last minute`,
  notes:
    'sequenceDiagram\n  Note left of A: It begins here, and it says so in several words\n  A->>B: go\n  Note right of B: Thinks\n  Note over A: Waits<br>patiently',
  twoWays: 'sequenceDiagram\n  A<<->>B: both speak\n  A->B: plain\n  A--xB: lost',
  order: `stateDiagram-v2
  [*] --> Draft
  Draft --> Review : submit
  Review --> Draft : ask for changes
  Review --> Approved : approve
  Approved --> [*]
  Draft : Only the author sees it
  note right of Review
    At least two people
    must have read it
  end note`,
  player: `stateDiagram-v2
  direction LR
  [*] --> Stopped
  Stopped --> Playing : play
  state Playing {
    [*] --> Buffering
    Buffering --> Running
    Running --> Buffering : too slow
  }
  Playing --> Stopped : stop
  state "Out of order" as Broken
  Playing --> Broken`,
  choice:
    'stateDiagram-v2\n  state enough <<choice>>\n  [*] --> Count\n  Count --> enough\n  enough --> Done : yes\n  enough --> Count : no\n  Done --> [*]',
  animals: `classDiagram
  class Animal {
    <<abstract>>
    +String name
    +int age
    +speak() String
  }
  Animal <|-- Dog
  Animal <|-- Cat
  Dog : +fetch(stick) bool
  Dog "1" *-- "4" Leg : stands on
  Cat o-- Toy
  Cat ..> Dog : avoids`,
  ports: `classDiagram
  direction LR
  <<interface>> Store
  Store <|.. DiskStore
  Store <|.. MemoryStore
  class Engine
  Engine --> Store : writes to
  Store : +read(id)
  Store : +write(record)`,
  shop: `erDiagram
  CUSTOMER ||--o{ ORDER : places
  ORDER ||--|{ LINE-ITEM : contains
  CUSTOMER }|..|{ DELIVERY-ADDRESS : uses
  CUSTOMER {
    int id PK
    string email UK "unique, in lower case"
    string name
  }
  ORDER {
    int id PK
    int customer_id FK
    date created
  }`,
  lonelyEntity: 'erDiagram\n  NOTE\n  LINK {\n    int a PK, FK\n    int b PK, FK\n  }',
  uploads: `xychart-beta
  title "Uploads that reached the end, in percent"
  x-axis [Mon, Tue, Wed, Thu, Fri]
  y-axis "Percent" 0 --> 100
  bar [62, 64, 71, 94, 97]
  line [60, 62, 70, 90, 95]`,
  losses:
    'xychart-beta\n  title "Profit and loss"\n  x-axis "Year" 2019 --> 2024\n  bar [4, -2, -7.5, 1, 3, 8]\n  bar [2, 1, -3, 2, 2, 5]',
  tiny: 'xychart\n  bar [0.001, 0.004, 0.0025]',
  months: `xychart-beta
  title "Sales Revenue"
  x-axis [January, February, March, April, May, June, July, August, September, October, November, December]
  y-axis "Revenue (in $)" 4000 --> 11000
  bar [5000, 6000, 7500, 8200, 9500, 10500, 11000, 10200, 9200, 8500, 7000, 6000]`,
  manyPoints: `xychart-beta\n  line [${Array.from({ length: 100 }, (_, at) => Math.round(50 + 40 * Math.sin(at / 8))).join(', ')}]`,
  zero: 'xychart-beta\n  bar [0, 0, 0]',
  script: 'flowchart TD\n  A["<script>alert(1)</script>"] --> B["\'><img src=x onerror=alert(1)>"]',
  constructor: 'flowchart TD\n  constructor --> __proto__\n  __proto__ --> toString\n  toString --> hasOwnProperty',
  huge: 'xychart-beta\n  bar [1e308, 5e307]',
}

/** Parts of these would be missing in a drawing, so the source shows. */
export const refused: Record<string, string> = {
  empty: '',
  onlyComments: '%% nothing\n\n  %% to see',
  pie: 'pie title Why uploads stopped\n  "Lost connection" : 62\n  "Laptop asleep" : 27\n  "Changed file" : 11',
  gantt: 'gantt\n  title A plan\n  section One\n  First :a1, 2026-01-01, 30d',
  frontMatter: '---\ntitle: Hello\n---\nflowchart TD\n  A --> B',
  openBar: 'flowchart TD\n  A -->|yes B',
  openBracket: 'flowchart TD\n  A[One --> B',
  noTarget: 'flowchart TD\n  A --> B\n  B -->',
  oddArrow: 'flowchart TD\n  A ~~> B',
  wordOrCircle: 'flowchart TD\n  A--only-->B',
  noColon: 'sequenceDiagram\n  client->>server hello',
  openLoop: 'sequenceDiagram\n  loop forever\n  A->>B: ping',
  boxes: 'sequenceDiagram\n  box Purple Team\n  participant A\n  end\n  A->>B: hi',
  fork: 'stateDiagram-v2\n  state f <<fork>>\n  [*] --> f',
  generic: 'classDiagram\n  class List~int~',
  wordInValues: 'xychart-beta\n  bar [1, x, 3]',
  tooManyNodes: `graph TD\n${Array.from({ length: 201 }, (_, at) => `n${at}`).join('\n')}`,
  tooManyEdges: `graph TD\n${'A --> B\n'.repeat(400)}A & B & C & D & E & F & G & H & I & J & K --> A & B & C & D & E & F & G & H & I & J`,
  tooLong: `graph TD\n  A[${'x'.repeat(32_768)}]`,
  infinite: 'xychart-beta\n  bar [1e308, -1e308]',
}
