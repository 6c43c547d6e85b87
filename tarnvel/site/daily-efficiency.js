// The period filter of the efficiency page and the charts of the daily one. Both read the page's data island:
// `series[developer][day]` is [cards finished, hours spent, hours estimated, hours spent on cards that nobody
// estimates]; days are texts, YYYY-MM-DD.
(() => {
  'use strict';

  const CHART_LIBRARY = new URL('chart.min.js', document.currentScript.src).href;
  const [GREEN, ORANGE, RED, BLUE] = ['#00c853', '#ff9800', '#ff1744', '#2962ff'];
  const COLOURS = ['#3f7bf0', '#e08a1e', '#22a06b', '#9467e0', '#dc5243', '#1aa3b8', '#d257a5', '#848b99'];
  /** Beyond the chosen ones, steps of the golden angle: no hue comes again, and neighbours differ most. */
  const developerColour = (i) =>
    COLOURS[i] ?? `hsl(${Math.round(i * 137.508) % 360}, 60%, ${i % 2 ? 66 : 42}%)`;
  const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
  const DAY_MS = 86_400_000;

  // Days

  const dayNumber = (day) => Date.parse(day) / DAY_MS;
  const addDays = (day, count) => new Date((dayNumber(day) + count) * DAY_MS).toISOString().slice(0, 10);
  /** Monday is 0. */
  const weekday = (day) => (new Date(day).getUTCDay() + 6) % 7;
  const monday = (day) => addDays(day, -weekday(day));
  const firstOfMonth = (day) => `${day.slice(0, 8)}01`;
  const shortDay = (day) => `${day.slice(8)} ${MONTHS[day.slice(5, 7) - 1]}`;
  const longDay = (day) => `${shortDay(day)} ${day.slice(0, 4)}`;

  function today() {
    const now = new Date();
    return new Date(now - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
  }

  /** Both ends count. */
  function workdaysBetween(first, last) {
    const days = Math.max(0, dayNumber(last) - dayNumber(first) + 1);
    let workdays = Math.floor(days / 7) * 5;
    for (let i = 0; i < days % 7; i++) workdays += (weekday(first) + i) % 7 < 5;
    return workdays;
  }

  // Figures

  /** As the engine rounds: an exact half goes to the even neighbour. */
  function fixed(value, digits) {
    const halves = value * 2 ** (digits + 1);
    const tie = Number.isInteger(halves) && halves % 2 === 1;
    const below = Math.floor(value * 10 ** digits);
    return (tie && below % 2 === 0 ? below / 10 ** digits : value).toFixed(digits);
  }

  const hours = (value) => `${Number(fixed(value, 1))}h`;

  function total(tallies) {
    const sum = { finished: 0, spent: 0, est: 0, rated: 0 };
    for (const [finished, spent, est, unrated = 0] of tallies) {
      sum.finished += finished;
      sum.spent += spent;
      sum.est += est;
      sum.rated += spent - unrated;
    }
    return sum;
  }

  // The page

  /** Ids begin with a prefix that each hub chooses. */
  const find = (tag, ending) => document.querySelector(`${tag}[id$="${ending}"]`);

  function island(ending) {
    // After a change of page the theme has made each script anew, without its attributes.
    const bare = (script) => !script.src && script.textContent.startsWith('{"users":');
    const script = find('script', ending) ?? [...document.scripts].find(bare);
    return script ? JSON.parse(script.textContent) : null;
  }

  /**
   * What was chosen on this page. A served page loads itself anew whenever a card changes, and is to look then as
   * it did before.
   */
  let choices = {};

  const KEPT = 'tarnvelChoices';

  addEventListener('pagehide', () => {
    try {
      sessionStorage.setItem(KEPT, JSON.stringify({ page: location.pathname, choices }));
    } catch {
      // a browser that keeps nothing
    }
  });

  function choicesBeforeTheReload() {
    try {
      const kept = JSON.parse(sessionStorage.getItem(KEPT));
      return kept?.page === location.pathname ? kept.choices : {};
    } catch {
      return {}; // as above
    }
  }

  /** Lets the bar's buttons choose, beginning with the last choice, else with `first`. */
  function bindChoice(bar, name, first, onChoice) {
    const buttons = [...bar.querySelectorAll(`button[data-${name}]`)];
    const choose = (choice) => {
      choices[name] = choice;
      for (const button of buttons) {
        const on = button.dataset[name] === choice;
        button.setAttribute('aria-pressed', on);
        button.style.background = on ? BLUE : 'var(--md-code-bg-color)';
        button.style.color = on ? '#fff' : 'var(--md-typeset-color)';
      }
      onChoice(choice);
    };
    for (const button of buttons) button.addEventListener('click', () => choose(button.dataset[name]));
    choose(choices[name] ?? first);
  }

  /** The element, once: null when it is missing or was handed out before. */
  function unbound(element) {
    if (!element || element.dataset.bound) return null;
    element.dataset.bound = '1';
    return element;
  }

  // The matrix

  function bold(text) {
    return Object.assign(document.createElement('b'), { textContent: text });
  }

  function percentage(value, low, high) {
    const span = Object.assign(document.createElement('span'), { textContent: `${fixed(value, 0)}%` });
    span.setAttribute(
      'style',
      `color:${value >= high ? GREEN : value >= low ? ORANGE : RED};font-weight:700`,
    );
    return span;
  }

  /** What stands in a developer's row. An open end (`to` null) counts workdays up to today. */
  function matrixCells(data, name, { from, to }) {
    const days = Object.keys(data.series[name]);
    const tallies = days
      .filter((day) => day >= from && (!to || day <= to))
      .map((day) => data.series[name][day]);
    const { finished, spent, est, rated } = total(tallies);
    const workdays = Math.max(
      workdaysBetween(from > days[0] ? from : days[0], to ?? today()),
      tallies.length,
      1,
    );
    const capacity = workdays * data.hoursPerDay;
    const daily = tallies
      .map((tally) => total([tally]))
      .filter((day) => day.rated > 0)
      .map((day) => (100 * day.est) / day.rated);
    return [
      bold(name),
      finished,
      `${hours(est)} / ${hours(rated)}`,
      rated > 0 ? percentage((100 * est) / rated, 70, 100) : '—',
      daily.length ? percentage(daily.reduce((a, b) => a + b) / daily.length, 70, 100) : '—',
      bold(fixed(finished / workdays, 1)),
      bold(`${fixed(spent / workdays, 1)}h`),
      percentage((100 * spent) / capacity, 40, 75),
      percentage((100 * est) / capacity, 60, 100),
      `${tallies.length} of ${workdays}`,
    ];
  }

  function periodOf(range, data, custom) {
    const now = today();
    const start = data.dates[0] ?? now;
    switch (range) {
      case '1d':
        return { from: now, to: now };
      case '3d':
        return { from: data.dates.at(-3) ?? start, to: data.dates.at(-1) ?? now };
      case 'week':
        return { from: monday(now), to: now };
      case 'month':
        return { from: firstOfMonth(now), to: now };
      case 'custom': {
        const [from, to] = [custom.from.value || start, custom.to.value || now].sort();
        return { from, to };
      }
      default:
        return { from: start, to: null };
    }
  }

  function initMatrix() {
    const bar = unbound(find('div', '-matrix-filter'));
    const data = bar && island('-matrix-data');
    if (!data) return;
    const rows = find('table', '-matrix-table').tBodies[0].rows;
    const custom = { from: bar.querySelector('[data-mx="from"]'), to: bar.querySelector('[data-mx="to"]') };

    const show = (range) => {
      const period = periodOf(range, data, custom);
      const last = period.to ?? today();
      data.users.forEach((name, row) => {
        matrixCells(data, name, period).forEach((content, i) => rows[row].cells[i].replaceChildren(content));
      });
      find('span', '-matrix-custom').style.display = range === 'custom' ? '' : 'none';
      find('span', '-matrix-range').textContent = [...new Set([period.from, last])].map(longDay).join(' → ');
      // "Custom" begins with the period that was shown.
      if (range !== 'custom') [custom.from.value, custom.to.value] = [period.from, last];
      for (const [end, input] of Object.entries(custom)) choices[end] = input.value;
    };
    for (const [end, input] of Object.entries(custom)) {
      input.value = choices[end] ?? '';
      input.setAttribute('aria-label', end);
      input.addEventListener('change', () => show('custom'));
    }
    bindChoice(bar, 'range', '3d', show);
  }

  // The charts

  const GRANULARITIES = {
    day: { start: (day) => day, label: shortDay },
    week: { start: monday, label: (day) => `Week of ${shortDay(day)}` },
    month: { start: firstOfMonth, label: (day) => longDay(day).slice(3) },
  };

  const DAILY_CHARTS = {
    '-chart-eff': {
      title: 'Efficiency',
      unit: '%',
      value: (sum) => (sum.rated > 0 ? (100 * sum.est) / sum.rated : null),
      guide: () => 100,
    },
    '-chart-tickets': {
      title: 'Tickets finished',
      unit: '',
      value: (sum, workdays) => sum.finished / workdays,
    },
    '-chart-hours': {
      title: 'Hours booked',
      unit: 'h',
      value: (sum, workdays) => sum.spent / workdays,
      guide: (data) => data.hoursPerDay,
    },
  };

  /** What most sheets of paper have room for, in pixels of CSS, and what can be read on them. */
  const PAPER = { width: 660, text: '#4b515e', grid: '#e2e4e9' };

  const themeColour = (name) => getComputedStyle(document.body).getPropertyValue(name).trim();
  const gridColour = () => themeColour('--md-default-fg-color--lightest');

  function line(label, values, colour, more = {}) {
    const pointRadius = values.length > 60 ? 1.5 : 3;
    return {
      label,
      data: values,
      borderColor: colour,
      backgroundColor: colour,
      borderWidth: 2,
      pointRadius,
      ...more,
    };
  }

  /** A dashed line at the height of `options.value`, also when there is only one point to a line. */
  const GUIDE = {
    id: 'guide',
    beforeDatasetsDraw({ ctx, chartArea: { left, right }, scales }, _, { value }) {
      if (value === undefined) return;
      const height = scales.y.getPixelForValue(value);
      ctx.save();
      ctx.strokeStyle = '#848b99';
      ctx.setLineDash([6, 5]);
      ctx.beginPath();
      ctx.moveTo(left, height);
      ctx.lineTo(right, height);
      ctx.stroke();
      ctx.restore();
    },
  };

  function hideOrShow(event, item, legend) {
    Chart.defaults.plugins.legend.onClick(event, item, legend);
    const { chart } = legend;
    choices[chart.canvas.id] = chart.data.datasets
      .filter((_, i) => !chart.isDatasetVisible(i))
      .map(({ label }) => label);
  }

  function draw(chart, labels, lines) {
    const hidden = choices[chart.canvas.id] ?? [];
    chart.data = {
      labels,
      datasets: lines.map((line) => ({ ...line, hidden: hidden.includes(line.label) })),
    };
    chart.update();
  }

  function newChart(canvas, title, unit, guide) {
    canvas.setAttribute('role', 'img');
    canvas.setAttribute('aria-label', title);
    const figure = (value) => `${Number(value.toFixed(1))}${unit}`;
    return new Chart(canvas, {
      type: 'line',
      plugins: [GUIDE],
      options: {
        maintainAspectRatio: false,
        animation: false,
        clip: 8,
        interaction: { mode: 'index', intersect: false },
        scales: {
          x: {
            grid: { display: false, borderColor: gridColour() },
            ticks: { maxRotation: 0, autoSkipPadding: 24 },
          },
          y: {
            beginAtZero: true,
            suggestedMax: guide,
            grace: '5%',
            grid: { color: gridColour(), drawBorder: false },
            ticks: { callback: figure, maxTicksLimit: 7, precision: 1 },
          },
        },
        plugins: {
          guide: { value: guide },
          legend: { align: 'end', labels: { usePointStyle: true, boxHeight: 7 }, onClick: hideOrShow },
          tooltip: {
            filter: (item) => item.raw !== null,
            callbacks: { label: (item) => `${item.dataset.label}: ${figure(item.raw)}` },
          },
        },
      },
    });
  }

  function drawBurndown(canvas, { labels, actual, projected, deadlineIdx }) {
    const chart = newChart(canvas, 'Hours of work remaining', 'h');
    const datasets = [
      line('Remaining', actual, COLOURS[0]),
      line('Projected', projected, COLOURS[3], { borderDash: [6, 5], pointRadius: 0 }),
    ];
    if (deadlineIdx !== null) {
      // On the line, so that it shows how much is left on that day.
      const left =
        actual[deadlineIdx] ?? projected[deadlineIdx] ?? actual.findLast((value) => value !== null);
      const mark = { pointStyle: 'rectRot', pointRadius: 7, pointHoverRadius: 8, order: -1 };
      const values = labels.map((_, i) => (i === deadlineIdx ? left : null));
      datasets.push(line('Deadline', values, COLOURS[4], mark));
    }
    const withinAYear = dayNumber(labels.at(-1)) - dayNumber(labels[0]) < 365;
    draw(chart, labels.map(withinAYear ? shortDay : longDay), datasets);
  }

  /** The days of the axis, by the first day of their week or month. */
  function bucketsOf(dates, granularity) {
    const buckets = new Map();
    for (const day of dates) {
      const start = granularity.start(day);
      if (!buckets.has(start)) buckets.set(start, []);
      buckets.get(start).push(day);
    }
    return buckets;
  }

  function drawDaily(chart, kind, data, granularity) {
    const buckets = bucketsOf(data.dates, granularity);
    const datasets = data.users.map((name, i) => {
      const values = [...buckets.values()].map((days) => {
        const sum = total(days.map((day) => data.series[name][day]).filter(Boolean));
        return kind.value(sum, Math.max(1, days.filter((day) => weekday(day) < 5).length));
      });
      return line(name, values, developerColour(i));
    });
    // No half tickets on the axis of single days.
    chart.options.scales.y.ticks.precision = granularity === GRANULARITIES.day ? 0 : 1;
    draw(chart, [...buckets.keys()].map(granularity.label), datasets);
  }

  let library;
  function loadLibrary() {
    library ??= new Promise((onload, onerror) => {
      document.head.append(
        Object.assign(document.createElement('script'), { src: CHART_LIBRARY, onload, onerror }),
      );
    });
    return library;
  }

  function colourCharts(text, grid) {
    Chart.defaults.color = text;
    for (const chart of Object.values(Chart.instances)) {
      const { x, y } = chart.options.scales;
      x.ticks.color = y.ticks.color = text;
      x.grid.borderColor = y.grid.color = grid;
      chart.update();
    }
  }

  function followTheme() {
    Chart.defaults.font.family = getComputedStyle(document.body).fontFamily;
    colourCharts(themeColour('--md-default-fg-color--light'), gridColour());
  }

  /** The browser lays the page out for paper, but leaves each canvas as it was drawn for the screen. */
  function followPrinter() {
    addEventListener('beforeprint', () => {
      colourCharts(PAPER.text, PAPER.grid);
      for (const chart of Object.values(Chart.instances)) chart.resize(PAPER.width, chart.height);
    });
    addEventListener('afterprint', () => {
      followTheme();
      for (const chart of Object.values(Chart.instances)) chart.resize();
    });
  }

  async function initCharts() {
    const bar = unbound(find('div', '-gran'));
    const data = bar && island('-daily-data');
    if (!data) return;
    const first = !library;
    await loadLibrary();
    if (first) {
      new MutationObserver(followTheme).observe(document.body, { attributeFilter: ['data-md-color-scheme'] });
      matchMedia('(prefers-color-scheme: dark)').addEventListener('change', followTheme);
      followPrinter();
    }
    if (!bar.isConnected) return;
    for (const ofAnEarlierPage of Object.values(Chart.instances)) ofAnEarlierPage.destroy();
    followTheme();

    if (data.burndown) drawBurndown(find('canvas', '-chart-burndown'), data.burndown);
    const charts = Object.entries(DAILY_CHARTS).map(([ending, kind]) => {
      return [newChart(find('canvas', ending), kind.title, kind.unit, kind.guide?.(data)), kind];
    });
    bindChoice(bar, 'gran', 'day', (choice) => {
      for (const [chart, kind] of charts) drawDaily(chart, kind, data, GRANULARITIES[choice]);
    });
  }

  let loaded = false;
  function init() {
    choices = loaded ? {} : choicesBeforeTheReload();
    loaded = true;
    initMatrix();
    initCharts();
  }

  // The theme changes pages without loading them anew.
  if (window.document$?.subscribe) window.document$.subscribe(init);
  else if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', init);
  else init();
})();
