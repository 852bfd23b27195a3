/** Formulas as replies hold them, one a line, and what breaks off, lies or floods. */

export const formulas = String.raw`
E = mc^2
a^2 + b^2 = c^2
x = \frac{-b \pm \sqrt{b^2 - 4ac}}{2a}
\sum_{i=1}^n i = \frac{n(n+1)}{2}
\prod_{k=1}^{n} k = n!
\int_0^1 x^2\,dx = \frac13
\int_{-\infty}^{\infty} e^{-x^2}\,dx = \sqrt{\pi}
\oint_C \mathbf{F}\cdot d\mathbf{r} = \iint_S (\nabla\times\mathbf{F})\cdot d\mathbf{S}
\lim_{x\to 0} \frac{\sin x}{x} = 1
\lim_{n\to\infty}\left(1+\frac{1}{n}\right)^n = e
e^{i\pi} + 1 = 0
f'(x) = \lim_{h\to 0}\frac{f(x+h)-f(x)}{h}
f''(x) + f'''(x) + f''''(x)
\frac{\partial u}{\partial t} = \alpha \nabla^2 u
\frac{d}{dx}\left[\int_a^x f(t)\,dt\right] = f(x)
\begin{pmatrix}a&b\\c&d\end{pmatrix}
\begin{bmatrix}1&0&0\\0&1&0\\0&0&1\\\end{bmatrix}
\begin{vmatrix}a&b\\c&d\end{vmatrix} = ad - bc
\begin{Bmatrix}x\\y\end{Bmatrix} \quad \begin{Vmatrix}x\\y\end{Vmatrix} \quad \begin{matrix}x&y\end{matrix}
|x| = \begin{cases}x & \text{if } x \ge 0\\ -x & \text{otherwise}\end{cases}
\begin{aligned}(a+b)^2 &= a^2 + 2ab + b^2\\ &= \frac{c}{d} + e\end{aligned}
\begin{align*}2x + 3 &= 7\\ 2x &= 4\\ x &= 2\end{align*}
\begin{array}{cc|c}1&2&3\\4&5&6\end{array}
\binom{n}{k} = \frac{n!}{k!(n-k)!}
\sqrt[3]{x^3 + y^3} \ne x + y
\sqrt{1+\sqrt{1+\sqrt{1+x}}}
\cfrac{1}{1+\cfrac{1}{1+\cfrac{1}{1+x}}}
\mathbb{N} \subset \mathbb{Z} \subset \mathbb{Q} \subset \mathbb{R} \subset \mathbb{C}
\mathbf{A}\mathbf{x} = \mathbf{b},\quad \boldsymbol{\alpha} + \bm{\beta} + \mathbf{12}
\mathcal{L}(\theta) = -\log p(x;\theta) \quad \mathcal{ABCDEFGHIJKLMNOPQRSTUVWXYZ}
\mathfrak{g} = \mathfrak{sl}_2 \quad \mathfrak{ABCHIRZ}
\mathsf{Sans}\;\mathtt{Mono12}\;\mathit{Italic}\;\mathrm{Roman}
\hat{x}\;\bar{x}\;\tilde{x}\;\vec{v}\;\dot{x}\;\ddot{x}
\widehat{abc}\;\widetilde{abc}\;\overline{abc}\;\underline{abc}\;\vec{AB}
\overbrace{a+b+c}^{n} + \underbrace{x+y+z}_{m\text{ times}}
\left\{\frac{a}{b}\;\middle|\;c\right\}
\left\langle \frac{x}{y}, z \right\rangle = \left\lfloor \frac{x}{2} \right\rfloor + \left\lceil \frac{x}{2} \right\rceil
\left.\frac{df}{dx}\right|_{x=0}
\bigl( \Bigl( \biggl( x \biggr) \Bigr) \bigr)
\|x\|_2 = \sqrt{\sum_i |x_i|^2}
\lVert v \rVert + \lvert w \rvert
P(A|B) = \frac{P(B|A)\,P(A)}{P(B)}
P(A \mid B) = \frac{P(A \cap B)}{P(B)}
\operatorname{Var}(X) = \mathbb{E}[X^2] - \mathbb{E}[X]^2
\operatorname*{argmin}_{\theta \in \Theta} \mathcal{L}(\theta)
\operatorname{rank} A + \dim\ker A = n
\sigma(x) = \frac{1}{1 + e^{-x}}
\text{softmax}(x)_i = \frac{e^{x_i}}{\sum_{j=1}^{K} e^{x_j}}
\text{Attention}(Q,K,V) = \text{softmax}\left(\frac{QK^T}{\sqrt{d_k}}\right)V
O(n \log n) \subset O(n^2)
T(n) = 2T\left(\frac{n}{2}\right) + \Theta(n)
a \equiv b \pmod{n}
a \bmod n = a - n\lfloor a/n\rfloor
\forall \varepsilon > 0\ \exists \delta > 0 : |x - a| < \delta \implies |f(x) - f(a)| < \varepsilon
A \cup B = \{x : x \in A \lor x \in B\}
A \setminus B = A \cap B^c, \quad \emptyset \subseteq A
p \land q \iff \lnot(\lnot p \lor \lnot q)
\neg p \Rightarrow q, \quad p \Leftrightarrow q, \quad p \to q
x \mapsto x^2, \quad f\colon X \to Y
\alpha\beta\gamma\delta\epsilon\varepsilon\zeta\eta\theta\vartheta\iota\kappa\lambda\mu\nu
\xi\omicron\pi\varpi\rho\varrho\sigma\varsigma\tau\upsilon\phi\varphi\chi\psi\omega
\Gamma\Delta\Theta\Lambda\Xi\Pi\Sigma\Upsilon\Phi\Psi\Omega
\infty\;\partial\;\nabla\;\hbar\;\ell\;\Re\;\Im\;\wp\;\aleph\;\emptyset\;\varnothing\;\angle\;\triangle
\pm\;\mp\;\times\;\cdot\;\div\;\ast\;\star\;\circ\;\bullet\;\oplus\;\otimes\;\odot
a\le b\leq c\ge d\geq e\ne f\neq g\approx h\equiv i\sim j\simeq k\cong l\propto m
a\ll b\gg c\prec d\succ e\preceq f\succeq g\mid h\parallel i\perp j
\to\leftarrow\gets\leftrightarrow\Rightarrow\Leftarrow\Leftrightarrow\implies\impliedby\mapsto\uparrow\downarrow
a\in b\notin c\ni d\subset e\supset f\subseteq g\supseteq h\cup i\cap j\setminus k
\dots\;\ldots\;\cdots\;\vdots\;\ddots\;\therefore\;\because\;\prime\;\dagger\;\ddagger\;\backslash
\bigcup_{i} A_i \cap \bigcap_{i} B_i \quad \bigoplus_i V_i \quad \bigotimes_i W_i
\bigvee_{i} p_i \quad \bigwedge_i q_i \quad \coprod_i X_i
\max_{x} f(x) \ge \min_{x} f(x), \quad \sup_n a_n, \quad \inf_n a_n
\limsup_{n\to\infty} a_n \ge \liminf_{n\to\infty} a_n
\sum\nolimits_{i} x_i + \sum\limits_{i}^{n} x_i
2\sin x \cos x = \sin 2x, \quad \sin^2 x + \cos^2 x = 1
\log_2 n = \frac{\ln n}{\ln 2}
\tan\theta = \frac{\sin\theta}{\cos\theta}, \quad \arctan x, \quad \sinh x
\gcd(a,b)\cdot\operatorname{lcm}(a,b) = |ab|
\det(AB) = \det A\,\det B
a\,b\:c\>d\;e\!f\ g\quad h\qquad i~j
\{a\} \% \$ \# \& \_ \|
3.14 \times 10^{-5}\ \text{m/s}
1,000,000 + 0.5
12\,\mathrm{kg}\cdot\mathrm{m}/\mathrm{s}^2
x_1, x_2, \dots, x_n
x^{2^{2^{2}}} + x_{i_{j_{k}}}
x^2_i = x_i^2
\frac{\frac{a}{b}}{\frac{c}{d}} + \dfrac{a}{b} + \tfrac{a}{b}
\frac12 + \frac{1}{2} + \frac a b
H_2O + CO_2 \rightarrow H_2CO_3
\Delta G = \Delta H - T\Delta S
\psi(x,t) = A e^{i(kx - \omega t)}
i\hbar\frac{\partial}{\partial t}\Psi = \hat{H}\Psi
R_{\mu\nu} - \frac12 R g_{\mu\nu} + \Lambda g_{\mu\nu} = \frac{8\pi G}{c^4} T_{\mu\nu}
\nabla\cdot\mathbf{E} = \frac{\rho}{\varepsilon_0}
F = G\frac{m_1 m_2}{r^2}
\zeta(s) = \sum_{n=1}^\infty \frac{1}{n^s} = \prod_p \frac{1}{1 - p^{-s}}
f(x) = \frac{1}{\sigma\sqrt{2\pi}} \exp\left(-\frac{(x-\mu)^2}{2\sigma^2}\right)
\hat{f}(\xi) = \int_{-\infty}^{\infty} f(x)\,e^{-2\pi i x\xi}\,dx
\theta_{t+1} = \theta_t - \eta\,\nabla_\theta J(\theta_t)
D_{KL}(P\|Q) = \sum_x P(x)\log\frac{P(x)}{Q(x)}
\frac{\partial L}{\partial w_{ij}} = \delta_j\, a_i
F_n = \frac{\varphi^n - \psi^n}{\sqrt5}
\vec a \cdot \vec b = |\vec a||\vec b|\cos\theta
A^{-1} = \frac{1}{\det A}\operatorname{adj}(A)
\text{F1} = 2\cdot\frac{\text{precision}\cdot\text{recall}}{\text{precision}+\text{recall}}
π r² + α·β ≤ ∞
𝑥 + 1 = 𝑦
\text{Größe: } x\ \text{和}\ y
\iiint_V f\,dV + \iint_S g\,dS
\left(\sum_{k=1}^n a_k b_k\right)^2 \le \left(\sum_{k=1}^n a_k^2\right)\left(\sum_{k=1}^n b_k^2\right)
\begin{pmatrix}1 & \cdots & n\\ \vdots & \ddots & \vdots\\ m & \cdots & mn\end{pmatrix}
\begin{smallmatrix}a&b\\c&d\end{smallmatrix}
\begin{pmatrix}\frac{1}{2}&\frac{\partial f}{\partial x}\\[4pt] \sqrt{2}&[1, 2]\end{pmatrix}
90^\circ = \frac{\pi}{2}
a \approx 5\%
`
  .trim()
  .split('\n')

/** Nobody can read these as formulas; they are shown as far as they go, or as they are written. */
export const broken: readonly string[] = [
  ...String.raw`
\frac{a}{
\frac
\sqrt[3
\left( a + b
\right) a
\left
\left(\left(\left( x
\begin{pmatrix}a&b\\c
\begin{pmatrix}
\begin
\begin{nothing}a\end{something}
\end{x}
\end
}}}}x
{{{{x
^
_
x^
x_
x^^2
x__2
x^2^3
f''^2
&&&
\\\\
\\
a & b \\ c & d
\unknown{x} + \foo
\constructor
\toString \__proto__ \hasOwnProperty
\text{unclosed
\text{<script>alert(1)</script>}
<img src=x onerror=alert(1)>
\href{javascript:alert(1)}{x}
\url{https://evil.invalid/}
\includegraphics{https://evil.invalid/a.png}
\def\a{\a\a}\a
\input{/etc/passwd}
\write18{rm -rf /}
\mathbb{}
\mathbb{é漢字}
\hat
\limits_{x}
x\limits^2
\big
\big.
'
''''''''
\ 
$x$
-
"'&<>
\begin{cases}x&y
`
    .replace(/^\n|\n$/g, '')
    .split('\n'),
  '\ud835',
  '\u202e abc \u0000 \u200b',
  `x${'\u0301'.repeat(200)}`,
  '{'.repeat(5000),
  '\\begin{matrix}'.repeat(500),
  '\\frac'.repeat(1500),
  '\\left('.repeat(1300),
  'x^'.repeat(4000),
  'x+'.repeat(5000),
  '\\sqrt['.repeat(1300),
  `\\text{${'{'.repeat(8000)}`,
  `\\begin{matrix}${'&'.repeat(8000)}`,
  `\\${'a'.repeat(8000)}`,
]
