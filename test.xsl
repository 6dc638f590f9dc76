<?xml version="1.0" encoding="utf-8"?>
<!-- Shows the report of a run as a log: what happened, in its order, each object in its colour. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:output method="html" encoding="utf-8" indent="no" doctype-system="about:legacy-compat"/>
<xsl:key name="object" match="/test/objects/obj" use="@name"/>
<xsl:variable name="error" select="/test/steps/chk[@obj = 'test-engine']/error"/>
<xsl:variable name="explanation" select="$error/../preceding-sibling::*[1]/self::dbg"/>

<xsl:template match="/test">
  <html lang="en">
    <head>
      <title>
        <xsl:if test="$error">Failed: <xsl:value-of select="$error/@cause"/></xsl:if>
        <xsl:if test="not($error)">Passed</xsl:if>
      </title>
      <style>
        body { margin: 0; font: 13px/1.45 monospace; color: #111; background: #fff; }
        body > * { padding: 2px 12px; border-bottom: 1px solid #fff; }
        h1, .error { margin: 0; font: bold 17px/1.8 sans-serif; color: #fff; background: #c00; }
        h1 { position: sticky; top: 0; }
        h1 a { color: #fff; }
        .passed { background: #18794e; }
        .error { scroll-margin-top: 60vh; } /* the link shows what led to it, too */
        .why { padding: 6px 12px; background: #fdecec; }
        .why, .error div { font: 13px/1.6 monospace; white-space: pre-wrap; overflow-wrap: anywhere; }
        .step { display: flex; background: #e8e8e8; }
        .step > b { flex: 0 0 16em; padding-right: 1em; }
        .step div, .dbg { white-space: pre-wrap; overflow-wrap: anywhere; }
        .children { padding-left: 2em; }
        .text div { display: inline; }
        .step, .dbg { content-visibility: auto; contain-intrinsic-size: auto 24px; }
        .dbg { padding-left: 40px; color: #444; }
      </style>
    </head>
    <body>
      <xsl:if test="$error">
        <h1><a href="#error">Failed: <xsl:value-of select="$error/@cause"/></a></h1>
        <div class="why"><xsl:value-of select="$explanation"/></div>
      </xsl:if>
      <xsl:if test="not($error)">
        <h1 class="passed">Passed</h1>
      </xsl:if>
      <xsl:apply-templates select="steps/*"/>
    </body>
  </html>
</xsl:template>

<xsl:template match="steps/*">
  <div class="step">
    <xsl:if test="key('object', @obj)"> <!-- mostly transparent: a light tint -->
      <xsl:attribute name="style">background: #<xsl:value-of select="key('object', @obj)/@color"/>38</xsl:attribute>
    </xsl:if>
    <b>
      <xsl:value-of select="concat(name(), ' ', @obj, @file)"/>
      <xsl:apply-templates select="@*[name() != 'obj' and name() != 'file']"/>
    </b>
    <div><xsl:apply-templates select="node()" mode="source"/></div>
  </div>
</xsl:template>

<xsl:template match="steps/dbg">
  <div class="dbg"><xsl:value-of select="."/></div>
</xsl:template>

<!-- The debug text in front of the error explains it. -->
<xsl:template match="steps/dbg[following-sibling::*[1]/@obj = 'test-engine']"/>

<xsl:template match="steps/chk[@obj = 'test-engine']">
  <div class="error" id="error">
    <xsl:value-of select="error/@cause"/>
    <div><xsl:value-of select="$explanation"/></div>
  </div>
</xsl:template>

<!-- Elements as they stand in the script: one a line, but a text with all that is in it as it is. -->
<xsl:template match="*" mode="source">
  <div>
    <xsl:value-of select="'&lt;'"/>
    <b><xsl:value-of select="name()"/></b>
    <xsl:apply-templates select="@*"/>
    <xsl:choose>
      <xsl:when test="text()">
        <xsl:value-of select="'>'"/>
        <span class="text"><xsl:apply-templates select="node()" mode="source"/></span>
        <xsl:value-of select="concat('&lt;/', name(), '>')"/>
      </xsl:when>
      <xsl:when test="*">
        <xsl:value-of select="'>'"/>
        <div class="children"><xsl:apply-templates select="*" mode="source"/></div>
        <xsl:value-of select="concat('&lt;/', name(), '>')"/>
      </xsl:when>
      <xsl:otherwise>/></xsl:otherwise>
    </xsl:choose>
  </div>
  <xsl:if test="self::crlf or self::lf"><br/></xsl:if>
</xsl:template>

<xsl:template match="@*">
  <xsl:value-of select="concat(' ', name(), '=&quot;', ., '&quot;')"/>
</xsl:template>
</xsl:stylesheet>
