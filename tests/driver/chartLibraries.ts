/**
 * Charting libraries in their own looks. In the page each defines `drawChart(candles, lowest, highest)`, which answers
 * `show`, to change the last candle and the lines, and `yOf`, which tells where a price stands.
 */
export const CHART_LIBRARIES = {
  "lightweight-charts": {
    script: "lightweight-charts/dist/lightweight-charts.standalone.production.js",
    adapter: `drawChart = (candles, minValue, maxValue) => {
      const chart = LightweightCharts.createChart(document.body, {
        autoSize: true,
        layout: { background: { color: "#131722" }, textColor: "#b2b5be" },
        grid: { vertLines: { color: "#232838" }, horzLines: { color: "#232838" } },
      });
      const autoscaleInfoProvider = () => ({ priceRange: { minValue, maxValue } });
      const series = chart.addSeries(LightweightCharts.CandlestickSeries, { autoscaleInfoProvider });
      series.setData(candles);
      let drawn = [];
      return {
        yOf: (price) => series.priceToCoordinate(price),
        show(candle, lines) {
          series.update(candle);
          for (const line of drawn) series.removePriceLine(line);
          drawn = lines.map(({ price, color, isDashed }) =>
            series.createPriceLine({ price, color, lineStyle: isDashed ? 2 : 0, lineWidth: 1 }));
        },
      };
    }`,
  },
  klinecharts: {
    script: "klinecharts/dist/umd/klinecharts.min.js",
    adapter: `drawChart = (candles) => {
      const grid = { color: "#232838", style: "solid" };
      const chart = klinecharts.init(document.body, {
        styles: { grid: { horizontal: grid, vertical: grid }, yAxis: { tickText: { color: "#b2b5be" } } },
      });
      const barOf = ({ time, ...prices }) => ({ ...prices, timestamp: time * 1000 });
      let update;
      chart.setSymbol({ ticker: "ES1!", pricePrecision: 2 });
      chart.setPeriod({ type: "minute", span: 1 });
      chart.setDataLoader({
        getBars: ({ callback }) => callback(candles.map(barOf), false),
        subscribeBar: ({ callback }) => void (update = callback),
      });
      return {
        yOf: (value) => chart.convertToPixel({ value }, { paneId: "candle_pane" }).y,
        show(candle, lines) {
          update(barOf(candle));
          chart.removeOverlay();
          for (const { price, color, isDashed } of lines)
            chart.createOverlay({
              name: "simpleTag",
              extendData: price.toFixed(2),
              points: [{ value: price }],
              styles: {
                line: { color, style: isDashed ? "dashed" : "solid" },
                text: { backgroundColor: color, borderColor: color },
              },
            });
        },
      };
    }`,
  },
  echarts: {
    script: "echarts/dist/echarts.min.js",
    adapter: `drawChart = (candles, min, max) => {
      const chart = echarts.init(document.body);
      const axisLabel = { color: "#b2b5be" };
      const splitLine = { lineStyle: { color: "#232838" } };
      const tagged = ({ price, color, isDashed }) => ({
        yAxis: price,
        lineStyle: { color, type: isDashed ? "dashed" : "solid", width: 1 },
        label: { formatter: price.toFixed(2), backgroundColor: color, color: "white", padding: 3 },
      });
      return {
        yOf: (price) => chart.convertToPixel({ yAxisIndex: 0 }, price),
        show(candle, lines) {
          const bars = [...candles.slice(0, -1), candle];
          const last = { price: candle.close, color: "#5d606b", isDashed: true };
          chart.setOption({
            animation: false,
            grid: { left: 0, right: 70, top: 10, bottom: 28 },
            xAxis: { data: bars.map(({ time }) => new Date(time * 1000).toISOString().slice(11, 16)), axisLabel },
            yAxis: { min, max, position: "right", axisLabel: { ...axisLabel, formatter: (price) => price.toFixed(2) }, splitLine },
            series: {
              type: "candlestick",
              data: bars.map(({ open, close, low, high }) => [open, close, low, high]),
              markLine: { symbol: "none", data: [...lines, last].map(tagged) },
            },
          });
        },
      };
    }`,
  },
};
