// The procedures that pages are written with. They stand at the start of each document, which needs nothing else.
//
//     left top right bottom rect                    a closed path
//     h v [[h v]...] polyLine | clipPoly | paintPoly
//     h v radiusH radiusV from to arcStroke         degrees; arcn... goes the other way round, ...Fill closes at the
//                                                   centre, which lies below
//     x1 y1 x2 y2 fore back withBack pattern fillpat
//     name outline size AssignFont
//     text ... drawText                             fifteen numbers: see PSDrawTextPiece
#include "QXManager/PostScriptPriv.h"

// Holds the PostScript text that each document starts with, so that page code needs only operands
// and a procedure name. A procedure takes its operands off the stack with xdf, the last one first,
// and keeps them under names in the current dictionary. Those names outlive the call and are
// shared, so a helper must not reuse a name that its caller still needs: fillpat and drawText call
// rect, which overwrites lf, top, rt and btm. AssignFont leaves its result in gCurFont and
// gFontIsOutline, and drawText reads both, so a font must be assigned before text is drawn.
const char kPSProlog[] = R"PS(/bdf{bind def}bind def
/xdf{exch def}bdf
/rect {
  /btm xdf /rt xdf /top xdf /lf xdf
  newpath lf top moveto rt top lineto rt btm lineto lf btm lineto closepath
}bdf
/polyLine {
  /ptsArray xdf  /v xdf  /h xdf
  newpath h v moveto
  ptsArray {aload pop /v xdf /h xdf h v lineto} forall stroke
}bdf
/clipPoly {
  /ptsArray xdf /v xdf /h xdf
  newpath h v moveto  ptsArray {aload pop /v xdf /h xdf h v lineto} forall closepath eoclip
}bdf
/paintPoly {
  /ptsArray xdf /v xdf /h xdf
  newpath h v moveto  ptsArray {aload pop /v xdf /h xdf h v lineto} forall closepath eofill
}bdf
/arcguts {
  /arcNeg xdf /endAngle xdf /startAngle xdf /htRad xdf /wtRad xdf
  /yCenter xdf /xCenter xdf /savematrix matrix currentmatrix def
  newpath  xCenter yCenter translate wtRad htRad scale 0 0 1 startAngle endAngle
  arcNeg{arcn}{arc}ifelse savematrix setmatrix
}bdf
/ovalFill {false arcguts closepath fill} bdf
/ovalClip {false arcguts closepath clip} bdf
/arcPath {false arcguts lineto closepath} bdf
/arcnPath {true arcguts lineto closepath} bdf
/arcFill {arcPath fill} bdf
/arcStroke {false arcguts stroke} bdf
/arcnFill {arcnPath fill} bdf
/arcnStroke {true arcguts stroke} bdf
/arcFillClip {arcPath clip} bdf
/arcnFillClip {arcnPath clip} bdf
/arcStrokeClip {
 /arcNeg xdf /halfW xdf /endAngle xdf /startAngle xdf /htRad xdf /wtRad xdf
 /yCenter xdf /xCenter xdf /savematrix matrix currentmatrix def
 newpath
 xCenter yCenter translate wtRad halfW add htRad halfW add scale
 0 0 1 startAngle endAngle arcNeg{arcn}{arc}ifelse  savematrix setmatrix
 xCenter yCenter translate wtRad halfW sub htRad halfW sub scale
 0 0 1 endAngle startAngle arcNeg{arc}{arcn}ifelse  savematrix setmatrix
 closepath clip
} bdf
/graypatd <aa55aa55aa55aa55> def
/ltgraypatd <8822882288228822> def
/dkgraypatd <77dd77dd77dd77dd> def
/diag44patd <f0e1c3870f1e3c78> def
/diag22patd <cc993366cc993366> def
/diag53patd <F1E3C78F1F3E7CF8> def
/diagX53patd <0912244890214284> def
/selectpatd <3355aacc3355aacc> def
/fillpat {
 /pat xdf /doBG xdf /bgc xdf /fgc xdf /y2 xdf /x2 xdf /y1 xdf /x1 xdf
 x2 x1 lt {/ss x2 def /x2 x1 def /x1 ss def}if
 y2 y1 lt {/ss y2 def /y2 y1 def /y1 ss def}if
 gsave
 x1 .10 add y1 .10 add x2 .10 sub y2 .10 sub rect clip
 /x1 x1 x1 cvi 8 mod abs sub def            % x1=x1-abs(x1%8)
 /y1 y1 y1 cvi 8 mod abs sub def            % y1=y1-abs(y1%8)
 /xlim x2 x1 sub def /ylim y2 y1 sub def
 /y 0 def
 {y ylim lt
   {/x 0 def
   {x xlim lt
     {gsave
      x1 x add y1 y add translate 8 8 scale
      fgc aload pop setrgbcolor 8 8 true [8 0 0 8 0 0] pat imagemask
      doBG{bgc aload pop setrgbcolor 8 8 false [8 0 0 8 0 0] pat imagemask}if
      x 8 add /x xdf grestore}
     {exit}
     ifelse
   }loop
   y 8 add /y xdf}
   {exit}
   ifelse
 }loop
 grestore
}bdf
/tLeft 0 def
/tRight 16 def
/tCenter 32 def
/tOutline 8 def
/tUnderline 4 def
/tStrikeout 1 def
/gUnique 0 def
/gCurFont 0 def
/gFontIsOutline false def
/|/def load def /,/load load | /@/dup , | /b{bind |}bind | /!/pop , |
/bullets{{/bullet}repeat}b/ANSIEncoding[/grave/acute/circumflex/tilde/macron
/breve/dotaccent/dieresis/ring/cedilla/hungarumlaut/ogonek/caron/dotlessi 18
bullets StandardEncoding 32 95 getinterval aload ! 3 bullets/quotesinglbase
/florin/quotedblbase/ellipsis/dagger/daggerdbl/circumflex/perthousand/Scaron
/guilsinglleft/OE 4 bullets/quoteleft/quoteright/quotedblleft/quotedblright
/bullet/endash/emdash/tilde/trademark/scaron/guilsinglright/oe 2 bullets
/Ydieresis/space/exclamdown/cent/sterling/currency/yen/brokenbar/section
/dieresis/copyright/ordfeminine/guillemotleft/logicalnot/hyphen/registered
/macron/degree/plusminus/twosuperior/threesuperior/acute/mu/paragraph
/periodcentered/cedilla/onesuperior/ordmasculine/guillemotright/onequarter
/onehalf/threequarters/questiondown/Agrave/Aacute/Acircumflex/Atilde/Adieresis
/Aring/AE/Ccedilla/Egrave/Eacute/Ecircumflex/Edieresis/Igrave/Iacute
/Icircumflex/Idieresis/Eth/Ntilde/Ograve/Oacute/Ocircumflex/Otilde/Odieresis
/multiply/Oslash/Ugrave/Uacute/Ucircumflex/Udieresis/Yacute/Thorn/germandbls
/agrave/aacute/acircumflex/atilde/adieresis/aring/ae/ccedilla/egrave/eacute
/ecircumflex/edieresis/igrave/iacute/icircumflex/idieresis/eth/ntilde/ograve
/oacute/ocircumflex/otilde/odieresis/divide/oslash/ugrave/uacute/ucircumflex
/udieresis/yacute/thorn/ydieresis]| ANSIEncoding @ 39/quotesingle put 96/grave
put
/ReencodeFont {
  findfont dup length dict begin
    {1 index /FID ne {def}{pop pop}ifelse} forall
    /FontName xdf
    /Encoding ANSIEncoding def
    currentdict dup
  end
  /FontName get exch definefont pop
} bdf
/CheckFontEncoding {
  /newfontname xdf
  /str 60 string def
  newfontname str cvs (-ISO) search
   {newfontname FontDirectory exch known
     {pop} {cvn newfontname exch ReencodeFont} ifelse pop
   }if
  pop
} bdf
/makeoutlinedict 7 dict def
/MakeOutlineFont {
 makeoutlinedict begin
 /uniqueid xdf
 /strokewidth xdf
 /newfontname xdf
 /basefontname xdf
 /basefontdict basefontname findfont def
 /numentries basefontdict maxlength 1 add def
 basefontdict /UniqueID known not
  {/numentries numentries 1 add def}if
 /outfontdict numentries dict def
 basefontdict
  {exch dup /FID ne {exch outfontdict 3 1 roll put}{pop pop}ifelse}forall
 outfontdict /FontName newfontname put
 outfontdict /PaintType 2 put
 outfontdict /StrokeWidth strokewidth put
 outfontdict /UniqueID uniqueid put
 newfontname outfontdict definefont pop
 end
}bdf
/OutlineFont {
 /size xdf   % font scale size
 /outline xdf  % requested outline extension
 /fontname xdf  % requested font name
 /str 60 string def
 /olfontname fontname str cvs length str exch outline putinterval str cvn def
 FontDirectory olfontname known
   {/gCurFont olfontname findfont def /gFontIsOutline true def}
   {gCurFont /PaintType known
     {gCurFont /PaintType get 0 eq
    {fontname olfontname 1000 size div
     gCurFont /UniqueID known {gCurFont /UniqueID get gUnique add}{gUnique}ifelse
     MakeOutlineFont
     /gCurFont olfontname findfont def
     /gUnique gUnique 1 add def
     /gFontIsOutline true def
     }if
     }if
   }ifelse
}bdf
/AssignFont {
 /size xdf   % font scale size
 /outline xdf  % outline extension
 /fontname xdf  % requested font name
 fontname CheckFontEncoding
 /gFontIsOutline false def
 /gCurFont fontname findfont def
 outline length 0 gt {fontname outline size OutlineFont} if
}bdf
/drawText {
 /rot xdf
 /justify xdf
 /style xdf
 /doClip xdf
 /rBottom xdf
 /rRight xdf
 /rTop xdf
 /rLeft xdf
 /rotPtV xdf
 /rotPtH xdf
 /ascent xdf
 /totalHt xdf
 /hsize xdf  % font scale size - height
 /wsize xdf  % font scale size - width 
 /factor xdf  % width scaling factor
 /text xdf
 gCurFont [wsize 0 0 0 wsize sub 0 0] makefont setfont
 /w text stringwidth pop def
 gCurFont [factor w div 0 0 0 wsize sub 0 0] makefont setfont
 /w text stringwidth pop def
 /rectW rRight rLeft sub def
 gsave rot 0 ne {
  rotPtH rotPtV 2 copy translate
  rot neg rotate
  neg exch neg exch translate } if
 doClip 0 gt {rLeft rTop rRight rBottom rect clip newpath}if
 justify tLeft eq
  {/dw 0 def}
  {/dw rectW w sub def justify tCenter eq {/dw dw 2 div def}if}
  ifelse
 rLeft dw add rTop ascent add moveto
 text style tOutline and 0 gt gFontIsOutline not and
  {false charpath gsave stroke grestore}{show}ifelse
 style tUnderline and 0 gt
  {rLeft dw add currentpoint 1 add 2 copy newpath moveto exch pop lineto stroke}if
 style tStrikeout and 0 gt
  {rLeft dw add rTop totalHt 2 div add 2 copy moveto exch w add exch lineto stroke}if
 grestore
}bdf
2 setmiterlimit 1 setlinejoin
systemdict /languagelevel known {languagelevel 2 ge {true setstrokeadjust}if }if
)PS";
